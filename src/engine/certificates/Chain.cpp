#include "engine/certificates/Chain.h"

#include <algorithm>

namespace engine::certificates {

using platform::fail;

namespace {

constexpr std::size_t mostChains = 16; // more than any renewal needs; each costs time

/// Adds the chains that go on from `chain`. One that comes to a key that it has already ends there, as at a self-signed
/// certificate.
void addChains(std::vector<Chain>& chains, const Chain& chain, const std::vector<Certificate>& certificates) {
    if (chains.size() == mostChains) return;
    const Bytes& wanted = chain.back().authorityKeyIdentifier();
    bool isWhole = true;
    if (std::ranges::find(chain, wanted, &Certificate::subjectKeyIdentifier) == chain.end())
        for (const Certificate& issuer : certificates) {
            if (issuer.subjectKeyIdentifier() != wanted) continue;
            isWhole = false;
            Chain longer = chain;
            longer.push_back(issuer);
            addChains(chains, longer, certificates);
        }
    if (isWhole) chains.push_back(chain);
}

} // namespace

Result<std::vector<Chain>> BuildChains(std::string_view serverName, const std::vector<Certificate>& certificates) {
    std::vector<Chain> chains;
    for (const Certificate& certificate : certificates)
        if (certificate.commonName() == serverName) addChains(chains, {certificate}, certificates);
    if (chains.empty()) return fail("no matching chain found for provided subject");
    return chains;
}

Result<Certificate> VerifyChain(const Certificate& root, Chain chain, platform::Date now) {
    // The root vouches for others by being built in, whatever it says of itself. A server may have sent it too.
    const auto keyOf = [](const Certificate& certificate) { return certificate.GetPublicKeyRaw().value_or(Bytes()); };
    if (chain.size() > 1 && keyOf(chain.back()) == keyOf(root)) chain.pop_back();
    for (std::size_t i = chain.size() - 1; i > 0; --i) {
        // Without this, whoever holds one server's key could vouch for any other server.
        if (!chain[i].isAuthority()) return fail("issuing certificate is not a certificate authority");
        if (auto valid = chain[i].VerifyLeaf(chain[i - 1], now); !valid) return fail(valid.error());
    }
    if (auto valid = root.VerifyLeaf(chain.back(), now); !valid) return fail(valid.error());
    if (!std::ranges::all_of(chain, &Certificate::verified))
        return fail("one or more certificates is not verified in the chain");
    return chain.front();
}

} // namespace engine::certificates
