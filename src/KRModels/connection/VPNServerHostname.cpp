#include "KRModels/connection/VPNServerHostname.h"

#include "platform/Deployment.h"

#include <ranges>
#include <tuple>

namespace kestovane::VPNServerHostname {

std::string tlsHostname(const std::string& forHost, std::optional<KRClusterType> serverType) {
    if (serverType != KRClusterType::dedicatedIp && serverType != KRClusterType::static_) return forHost;
    std::string host = forHost;
    if (serverType == KRClusterType::dedicatedIp) {
        const auto& [from, to] = std::tie(platform::Deployment::current().productionDomainSuffix,
                                          platform::Deployment::current().dedicatedIpDomainSuffix);
        for (std::size_t at = 0; !from.empty() && (at = host.find(from, at)) != host.npos; at += to.size())
            host.replace(at, from.size(), to);
    }
    return *strippingServerSuffix(host);
}

std::optional<std::string> strippingServerSuffix(const std::optional<std::string>& from) {
    if (!from) return std::nullopt;
    std::size_t begin = from->find_first_not_of('.');
    std::size_t dot = from->find('.', begin);
    if (begin == from->npos || dot == from->npos || dot + 1 == from->size()) return from;
    std::string label = from->substr(begin, dot - begin), rest = from->substr(dot + 1);

    std::vector<std::string> parts;
    for (auto part : std::views::split(label, '-'))
        if (!part.empty()) parts.emplace_back(part.begin(), part.end());
    if (parts.size() >= 3) {
        label = parts[0];
        for (std::size_t i = 1; i + 1 < parts.size(); ++i) label += "-" + parts[i];
    }
    return label + "." + rest;
}

} // namespace kestovane::VPNServerHostname
