#include "engine/http-client/PQSVerifyTransport.h"

#include "coding/Text.h"
#include "engine/certificates/Chain.h"
#include "engine/certificates/Verifier.h"
#include "platform/Random.h"

#include <openssl/sha.h>

namespace engine::http_client {

using platform::Bytes;
using platform::fail;
using platform::Result;

namespace {

const std::string hashHeader = "PQS-Hash";
const std::string signatureHeader = "PQS-Signature";

/// The signing certificates of the server that the root vouches for; two while they are being renewed.
Result<std::vector<certificates::Certificate>> provenLeaves(const http::TlsState& connection,
                                                            const certificates::Certificate& root, platform::Date now) {
    std::vector<certificates::Certificate> candidates;
    for (const Bytes& der : connection.peerCertificates) // the ordinary ones are among them
        if (auto read = certificates::ParseCert(der); read && read->MatchAlgorithm(certificates::mlDSA87))
            candidates.push_back(std::move(*read));
    if (candidates.size() < 2)
        return fail("pqs verify: need at least 2 ml-dsa certs, got " + std::to_string(candidates.size()));
    auto chains = certificates::BuildChains(connection.serverName, candidates);
    if (!chains) return fail("pqs verify: build cert chain", chains.error());

    std::vector<certificates::Certificate> proven;
    std::optional<platform::Error> refusal;
    for (certificates::Chain& chain : *chains) {
        if (chain.size() < 2) {
            refusal = platform::Error("pqs verify: cert chain too short (" + std::to_string(chain.size()) + ")");
            continue;
        }
        auto leaf = certificates::VerifyChain(root, std::move(chain), now);
        if (leaf)
            proven.push_back(std::move(*leaf));
        else
            refusal = platform::wrap("pqs verify: chain verification failed", leaf.error());
    }
    if (proven.empty()) return fail(*refusal);
    return proven;
}

Result<> verifySignature(const certificates::Certificate& leaf, const Bytes& hash, const Bytes& signature) {
    Result<Bytes> key = leaf.GetPublicKeyRaw();
    if (!key) return fail("pqs verify: get leaf public key", key.error());
    if (auto valid = certificates::MLDSA87Scheme().Verify(*key, hash, signature); !valid)
        return fail("pqs verify: signature verification failed", valid.error());
    return {};
}

Result<> check(const http::Response& response, const Bytes& nonce, const certificates::Certificate& root,
               platform::Date now) {
    std::string hashText = response.headers.get(hashHeader);
    if (hashText.empty()) return fail("pqs verify: missing " + hashHeader + " response header");
    std::optional<Bytes> hash = coding::fromBase64Url(hashText);
    if (!hash) return fail("pqs verify: decode hash header: malformed Base64");
    if (*hash != pqsHash(nonce, response.body)) return fail("pqs verify: response hash mismatch");
    std::string signatureText = response.headers.get(signatureHeader);
    if (signatureText.empty()) return fail("pqs verify: missing " + signatureHeader + " header");
    std::optional<Bytes> signature = coding::fromBase64Url(signatureText);
    if (!signature) return fail("pqs verify: decode signature: malformed Base64");

    auto leaves = provenLeaves(response.tls, root, now);
    if (!leaves) return fail(leaves.error());
    Result<> valid;
    for (const certificates::Certificate& leaf : *leaves)
        if (valid = verifySignature(leaf, *hash, *signature); valid) return {};
    return valid;
}

std::unexpected<platform::Error> refuse(const platform::Error& cause) {
    return fail(platform::Error::with(UnprovenServer{}, cause.text(), {cause}));
}

} // namespace

Result<> VerifyServer(const http::TlsState& connection, const certificates::Certificate& pinnedRoot,
                      platform::Date now) {
    auto leaves = provenLeaves(connection, pinnedRoot, now);
    return leaves ? Result<>() : refuse(leaves.error());
}

Bytes pqsHash(platform::ByteView nonce, platform::ByteView body) {
    Bytes input(nonce.begin(), nonce.end());
    input.insert(input.end(), body.begin(), body.end());
    Bytes hash(SHA256_DIGEST_LENGTH);
    SHA256(input.data(), input.size(), hash.data());
    return hash;
}

RequestHandler NewPQSVerifyTransport(RequestHandler next, certificates::Certificate pinnedRoot) {
    return [next = std::move(next), root = std::move(pinnedRoot)](http::Request& request) -> Result<http::Response> {
        Bytes nonce(32);
        if (auto drawn = platform::fillRandom(nonce); !drawn) return fail("pqs verify: generate nonce", drawn.error());
        request.headers.set(hashHeader, coding::base64Url(nonce));
        Result<http::Response> response = next(request);
        if (!response) {
            bool inBody = response.error().as<http::BodyFailure>() != nullptr;
            return inBody ? fail("pqs verify: read response body", response.error()) : fail(response.error());
        }
        if (auto accepted = check(*response, nonce, root, request.context.clock().date()); !accepted)
            return refuse(accepted.error());
        return response;
    };
}

} // namespace engine::http_client
