/*
 * Reads an installation's settings from lines of text into a Deployment and holds the one that the
 * process uses. A table ties each name to a member and to a check of its values, so the parser
 * knows no setting by itself, except that it fills in one list of name servers from the other.
 * Loading adds file access and the file's name in errors, and `installed` picks the file. The
 * process-wide value is settled once, by whichever of `current` and `setCurrent` comes first.
 */
#include "platform/Deployment.h"

#include "platform/Bundle.h"
#include "platform/Dial.h"
#include "platform/FileContent.h"

#include <algorithm>
#include <iostream>
#include <iterator>
#include <mutex>
#include <sstream>
#include <variant>

namespace platform {

namespace {

struct Kind {
    const char* expected; // for people
    // A plain function pointer, so the lambdas below must not capture anything.
    bool (*isGood)(const std::string& value);
};

template <std::size_t length>
bool hasLength(const std::string& value) {
    // Counts bytes, so a character outside ASCII counts more than once.
    return value.size() == length;
}

constexpr Kind anything{"", [](const std::string&) { return true; }};
constexpr Kind host{"a host name", isHostName};
constexpr Kind address{"an IPv4 address", [](const std::string& value) { return parseIPv4(value).has_value(); }};
constexpr Kind url{"a URL such as https://192.0.2.1", [](const std::string& value) {
                       return value.starts_with("https://") || value.starts_with("http://");
                   }};
constexpr Kind hostAndPort{"a host and a port, such as 192.0.2.1:443", [](const std::string& value) {
                               // Without a colon, rfind gives npos; the minimum turns that into
                               // the size, for which substr returns an empty text instead of
                               // throwing.
                               const std::size_t colon = std::min(value.rfind(':'), value.size());
                               return isHostName(value.substr(0, colon)) &&
                                      SocketAddress::parse("0.0.0.0" + value.substr(colon)).has_value();
                           }};

struct Row {
    std::string_view name;
    // The alternative that is held also tells the parser whether to split the value: index 0 is a
    // single text, index 1 a list.
    std::variant<std::string Deployment::*, std::vector<std::string> Deployment::*> member;
    Kind kind; // of each value of a list
};

// A row's name is what the file must spell, letter case included. The pointer's type selects the
// variant's alternative, so a list member needs no further mark.
const Row rows[] = {
    {"apiHost", &Deployment::apiHost, host},
    {"vpnStatsHost", &Deployment::vpnStatsHost, host},
    {"systemEngineeringHost", &Deployment::systemEngineeringHost, host},
    {"webFilterUrl", &Deployment::webFilterUrl, url},
    {"webFilterHost", &Deployment::webFilterHost, host},
    {"statusCheckHost", &Deployment::statusCheckHost, host},
    {"productionDomainSuffix", &Deployment::productionDomainSuffix, anything},
    {"dedicatedIpDomainSuffix", &Deployment::dedicatedIpDomainSuffix, anything},
    {"dnsServers", &Deployment::dnsServers, address},
    {"valLorinDnsServers", &Deployment::valLorinDnsServers, address},
    {"dnsOverHttpsUrl", &Deployment::dnsOverHttpsUrl, url},
    {"dareServiceIp", &Deployment::dareServiceIp, address},
    {"selfHealHost", &Deployment::selfHealHost, host},
    {"selfHealAddress", &Deployment::selfHealAddress, address},
    {"wgPeer2PubKey", &Deployment::wgPeer2PubKey, {"44 characters", hasLength<44>}},
    {"wgPeer2ApiIP", &Deployment::wgPeer2ApiIP, address},
    {"googlePingAddress", &Deployment::googlePingAddress, address},
    {"cloudflarePingAddress", &Deployment::cloudflarePingAddress, address},
    {"networkCheckTargets", &Deployment::networkCheckTargets, hostAndPort},
    {"analyticsIdentifierDirect", &Deployment::analyticsIdentifierDirect, anything},
    {"analyticsIdentifier", &Deployment::analyticsIdentifier, anything},
    {"keyDerivationLabel", &Deployment::keyDerivationLabel, {"29 characters", hasLength<29>}},
    {"clientToServerLabel", &Deployment::clientToServerLabel, {"16 characters", hasLength<16>}},
    {"serverToClientLabel", &Deployment::serverToClientLabel, {"16 characters", hasLength<16>}},
};

std::string trimmed(std::string_view text) {
    // With "\r" among the blanks, files with CRLF line ends read the same.
    std::size_t first = text.find_first_not_of(" \t\r");
    if (first == text.npos) return "";
    // For "  a b\r" the first kept character is at 2 and the last at 4, so 4 - 2 + 1 = 3
    // characters remain; blanks inside stay.
    return std::string(text.substr(first, text.find_last_not_of(" \t\r") - first + 1));
}

// Shared by `current` and `setCurrent`: whoever passes it first creates the value, and the pointer
// does not change afterwards.
std::once_flag settled;
Deployment* value = nullptr; // never destroyed: threads may still ask while the process ends

} // namespace

Result<Deployment> Deployment::installed() {
    // A variable that is set but empty counts as unset. A named file is loaded without asking
    // whether it exists, so a wrong path is not silently replaced by the defaults.
    if (const char* named = std::getenv("TELLUN_DEPLOYMENT"); named && *named) return load(named);
    const std::filesystem::path file = folders::system("/etc/tellun/deployment.conf");
    std::error_code error;
    // If the check itself fails, for instance for lack of permission, the file is not taken for
    // absent: `load` tries it, and its error can be reported.
    return std::filesystem::exists(file, error) || error ? load(file) : Deployment();
}

const Deployment& Deployment::current() {
    // Threads that arrive during the first read wait here until the value is there.
    std::call_once(settled, [] {
        auto read = installed();
        if (!read) std::cerr << read.error().text() << "\n";
        // All or nothing: after a mistake, the lines that were read before it do not count either.
        value = new Deployment(std::move(read).value_or(Deployment()));
    });
    return *value;
}

void Deployment::setCurrent(Deployment deployment) {
    // Uses up the flag, so that a later `current` does not read the file over this value. The
    // assignment goes into the existing object, which keeps references from `current` pointing at
    // the live settings.
    std::call_once(settled, [] { value = new Deployment; });
    *value = std::move(deployment);
}

Result<Deployment> Deployment::parse(std::string_view text) {
    Deployment deployment;
    std::istringstream lines{std::string(text)};
    int number = 0;
    for (std::string line; std::getline(lines, line);) {
        // Counted before blank and comment lines are skipped, so that errors give the line as an
        // editor shows it.
        ++number;
        line = trimmed(line);
        // Only a "#" at the start makes a comment; further on it belongs to the value.
        if (line.empty() || line.starts_with('#')) continue;
        auto mistake = [&](std::string_view what) {
            return fail("line " + std::to_string(number) + ": " + std::string(what));
        };
        // The first sign separates, so a value may contain others, as a base64 key that ends in
        // "=" does.
        std::size_t sign = line.find('=');
        if (sign == line.npos) return mistake("expected \"name = value\"");
        std::string name = trimmed(line.substr(0, sign)), content = trimmed(line.substr(sign + 1));
        const Row* row = std::find_if(std::begin(rows), std::end(rows), [&](const Row& r) { return r.name == name; });
        if (row == std::end(rows)) return mistake("unknown name \"" + name + "\"");
        const bool isList = row->member.index() == 1;
        // A single value stays whole, blanks included. An empty list also stays as one empty text,
        // which the check below then refuses; splitting it would give no values and nothing to
        // check.
        std::vector<std::string> values = {content};
        if (std::istringstream words(content); isList && !content.empty())
            values = {std::istream_iterator<std::string>(words), {}};
        // Every value is checked before the member changes. When a name occurs twice, the later
        // line replaces the earlier, for lists too.
        for (const std::string& value : values)
            if (!row->kind.isGood(value)) return mistake(name + ": \"" + value + "\"; expected " + row->kind.expected);
        if (isList)
            deployment.*std::get<1>(row->member) = std::move(values);
        else
            deployment.*std::get<0>(row->member) = content;
    }
    // The defaults lead nowhere. Where nobody blocks advertisements, names are still looked up.
    if (deployment.valLorinDnsServers == Deployment().valLorinDnsServers)
        deployment.valLorinDnsServers = deployment.dnsServers;
    return deployment;
}

Result<Deployment> Deployment::load(const std::filesystem::path& file) {
    const auto content = contentOf(file);
    if (!content) return fail(content.error());
    Result<Deployment> deployment = parse(textOf(*content));
    // Puts the path before the parser's message, which knows only the line.
    if (!deployment) return fail(file.string(), deployment.error());
    return deployment;
}

} // namespace platform
