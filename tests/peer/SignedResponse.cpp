/*
 * Hashes the decoded PQS-Hash header of the request followed by the response body with SHA-256,
 * signs that hash, and puts both into the response headers. Faults are applied after the hash and
 * signature are computed, so an altered body or signature no longer matches the rest.
 */
#include "peer/SignedResponse.h"

#include "coding/Text.h"

#include <openssl/evp.h>
#include <openssl/sha.h>

namespace peer {

using platform::Bytes;

namespace {

Bytes sign(const Identity& signer, const Bytes& message) {
    std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::size_t size = 0;
    // No digest is named, so the key's own algorithm decides how the message is processed.
    EVP_DigestSignInit_ex(context.get(), nullptr, nullptr, nullptr, nullptr, signer.key.get(), nullptr);
    EVP_DigestSign(context.get(), nullptr, &size, message.data(), message.size());
    Bytes signature(size);
    EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size());
    return signature;
}

} // namespace

void signResponse(const Identity& signer, const Faults& faults, const platform::http::Request& request,
                  platform::http::Response& response) {
    Bytes input = coding::fromBase64Url(request.headers.get("PQS-Hash")).value_or(Bytes());
    input.insert(input.end(), response.body.begin(), response.body.end());
    Bytes hash(SHA256_DIGEST_LENGTH);
    SHA256(input.data(), input.size(), hash.data());
    Bytes signature = sign(signer, hash);
    if (faults.wrongSignature) signature.back() ^= 1;
    if (faults.alteredBody && !response.body.empty()) response.body.back() ^= 1;

    std::string hashText = coding::base64Url(hash);
    // The 32 bytes of the hash make 43 characters and one '=', which is cut off here.
    if (faults.unpaddedHash) hashText.erase(hashText.find('='));
    if (!faults.withoutHash) response.headers.set("PQS-Hash", hashText);
    if (!faults.withoutSignature) response.headers.set("PQS-Signature", coding::base64Url(signature));
}

} // namespace peer
