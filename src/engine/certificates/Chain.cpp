#include "engine/certificates/Chain.h"

#include <algorithm>
#include <map>

namespace engine::certificates {

using platform::fail;

namespace {

struct certificateLink {
    const Certificate* cert = nullptr;
    certificateLink* issuer = nullptr;
    bool taken = false;
};

} // namespace

Result<std::vector<Certificate>> BuildChain(std::string_view serverName, const std::vector<Certificate>& certificates) {
    std::map<Bytes, certificateLink> links;
    for (const Certificate& certificate : certificates) links[certificate.subjectKeyIdentifier()] = {&certificate};

    certificateLink* leaf = nullptr;
    for (auto& [identifier, link] : links) {
        auto issuer = links.find(link.cert->authorityKeyIdentifier());
        if (issuer != links.end()) link.issuer = &issuer->second;
        if (link.cert->commonName() == serverName) leaf = &link;
    }
    if (!leaf) return fail("no matching chain found for provided subject");

    std::vector<Certificate> chain;
    for (certificateLink* link = leaf; link && !link->taken; link = link->issuer) { // a self-signed one ends it
        link->taken = true;
        chain.push_back(*link->cert);
    }
    return chain;
}

Result<Certificate> VerifyChain(const Certificate& root, std::vector<Certificate> chain, platform::Date now) {
    for (std::size_t i = chain.size() - 1; i > 0; --i)
        if (auto valid = chain[i].VerifyLeaf(chain[i - 1], now); !valid) return fail(valid.error());
    if (auto valid = root.VerifyLeaf(chain.back(), now); !valid) return fail(valid.error());
    if (!std::all_of(chain.begin(), chain.end(), [](const Certificate& c) { return c.verified(); }))
        return fail("one or more certificates is not verified in the chain");
    return chain.front();
}

} // namespace engine::certificates
