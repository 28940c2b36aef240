#include "platform/Deployment.h"

#include "platform/Bundle.h"

#include <algorithm>
#include <fstream>
#include <iostream>
#include <iterator>
#include <mutex>
#include <sstream>
#include <variant>

namespace platform {

namespace {

struct Row {
    std::string_view name;
    std::variant<std::string Deployment::*, std::vector<std::string> Deployment::*> member;
    std::size_t length = 0; // 0: any
};

const Row rows[] = {
    {"apiHost", &Deployment::apiHost},
    {"vpnStatsHost", &Deployment::vpnStatsHost},
    {"systemEngineeringHost", &Deployment::systemEngineeringHost},
    {"webFilterUrl", &Deployment::webFilterUrl},
    {"webFilterHost", &Deployment::webFilterHost},
    {"statusCheckHost", &Deployment::statusCheckHost},
    {"productionDomainSuffix", &Deployment::productionDomainSuffix},
    {"dedicatedIpDomainSuffix", &Deployment::dedicatedIpDomainSuffix},
    {"dnsServers", &Deployment::dnsServers},
    {"valLorinDnsServers", &Deployment::valLorinDnsServers},
    {"dnsOverHttpsUrl", &Deployment::dnsOverHttpsUrl},
    {"dareServiceIp", &Deployment::dareServiceIp},
    {"selfHealHost", &Deployment::selfHealHost},
    {"selfHealAddress", &Deployment::selfHealAddress},
    {"wgPeer2PubKey", &Deployment::wgPeer2PubKey, 44},
    {"wgPeer2ApiIP", &Deployment::wgPeer2ApiIP},
    {"googlePingAddress", &Deployment::googlePingAddress},
    {"cloudflarePingAddress", &Deployment::cloudflarePingAddress},
    {"networkCheckTargets", &Deployment::networkCheckTargets},
    {"analyticsIdentifierDirect", &Deployment::analyticsIdentifierDirect},
    {"analyticsIdentifier", &Deployment::analyticsIdentifier},
    {"keyDerivationLabel", &Deployment::keyDerivationLabel, 29},
    {"clientToServerLabel", &Deployment::clientToServerLabel, 16},
    {"serverToClientLabel", &Deployment::serverToClientLabel, 16},
};

std::string trimmed(std::string_view text) {
    std::size_t first = text.find_first_not_of(" \t\r");
    if (first == text.npos) return "";
    return std::string(text.substr(first, text.find_last_not_of(" \t\r") - first + 1));
}

std::once_flag settled;
Deployment* value = nullptr; // never destroyed: threads may still ask while the process ends

} // namespace

Result<Deployment> Deployment::installed() {
    if (const char* named = std::getenv("TELLUN_DEPLOYMENT"); named && *named) return load(named);
    const std::filesystem::path file = folders::system("/etc/tellun/deployment.conf");
    std::error_code error;
    return std::filesystem::exists(file, error) || error ? load(file) : Deployment();
}

const Deployment& Deployment::current() {
    std::call_once(settled, [] {
        auto read = installed();
        if (!read) std::cerr << read.error().text() << "\n";
        value = new Deployment(std::move(read).value_or(Deployment()));
    });
    return *value;
}

void Deployment::setCurrent(Deployment deployment) {
    std::call_once(settled, [] { value = new Deployment; });
    *value = std::move(deployment);
}

Result<Deployment> Deployment::parse(std::string_view text) {
    Deployment deployment;
    std::istringstream lines{std::string(text)};
    int number = 0;
    for (std::string line; std::getline(lines, line);) {
        ++number;
        line = trimmed(line);
        if (line.empty() || line.starts_with('#')) continue;
        auto mistake = [&](std::string_view what) {
            return fail("line " + std::to_string(number) + ": " + std::string(what));
        };
        std::size_t sign = line.find('=');
        if (sign == line.npos) return mistake("expected \"name = value\"");
        std::string name = trimmed(line.substr(0, sign)), content = trimmed(line.substr(sign + 1));
        const Row* row = std::find_if(std::begin(rows), std::end(rows), [&](const Row& r) { return r.name == name; });
        if (row == std::end(rows)) return mistake("unknown name \"" + name + "\"");
        if (row->length && content.size() != row->length)
            return mistake("\"" + name + "\" must have " + std::to_string(row->length) + " characters");
        if (auto* single = std::get_if<0>(&row->member)) {
            deployment.*(*single) = content;
        } else {
            std::istringstream words(content);
            deployment.*std::get<1>(row->member) = {std::istream_iterator<std::string>(words), {}};
        }
    }
    return deployment;
}

Result<Deployment> Deployment::load(const std::filesystem::path& file) {
    std::ifstream stream(file);
    std::ostringstream text;
    if (!stream || !(text << stream.rdbuf())) return fail(lastPosixError("read " + file.string()));
    Result<Deployment> deployment = parse(text.view());
    if (!deployment) return fail(file.string(), deployment.error());
    return deployment;
}

} // namespace platform
