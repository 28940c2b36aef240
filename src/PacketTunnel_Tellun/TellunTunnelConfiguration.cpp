/*
 * Turns a VPN profile and the keychain item it refers to into the tunnel's settings. The required
 * values are checked one after another, and the first that is missing ends the reading with its
 * own error. Optional values that are missing or of the wrong kind just stay absent. The password
 * is looked up separately, and the caller learns only that there is none.
 */
#include "PacketTunnel_Tellun/TellunTunnelConfiguration.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/connection/KRVPNProviderConfiguration.h"
#include "KRModels/connection/VpnSettingsKey.h"
#include "PacketTunnel_Tellun/TunnelLogger.h"
#include "coding/Text.h"
#include "platform/store/Keychain.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace kestovane {

using platform::Error;
using platform::fail;
using Failure = TellunTunnelConfigurationError;

const Error Failure::missingUsername{"Invalid configuration - missing or empty username"};
const Error Failure::missingPassword{"Invalid configuration - missing or empty password"};
const Error Failure::missingServerHostname{"Invalid configuration - missing server hostname"};
const Error Failure::missingServerTimeout{"Invalid configuration - missing server timeout"};
const Error Failure::missingWorkerCount{"Invalid configuration - missing worker count"};
const Error Failure::invalidProtocolConfiguration{"Invalid configuration - missing or invalid protocol configuration"};

namespace {

/// Typed reads of a profile's dictionary; a value of another kind counts as missing.
class Reader {
public:
    // Keeps a reference to the dictionary, so the profile must outlive the reader.
    explicit Reader(const platform::PropertyMap& values) : values_(values) {}

    // The pointer leads into the dictionary; null means that the key isn't there.
    const platform::Property* value(const char* key) const {
        auto found = values_.find(key);
        return found == values_.end() ? nullptr : &found->second;
    }
    std::optional<std::string> text(const char* key) const {
        const auto* stored = value(key);
        const auto* text = stored ? stored->as<std::string>() : nullptr;
        return text ? std::optional(*text) : std::nullopt;
    }
    std::optional<std::int32_t> number(const char* key) const {
        const auto* stored = value(key);
        return stored ? stored->number<std::int32_t>() : std::nullopt;
    }
    // Two things must hold: the value is text, and fromRaw finds an enumerator for it. Otherwise
    // the setting counts as not given.
    template <class E>
    std::optional<E> oneOf(const char* key) const {
        auto name = text(key);
        return name ? coding::fromRaw<E>(*name) : std::nullopt;
    }

private:
    const platform::PropertyMap& values_;
};

} // namespace

platform::Result<TellunTunnelConfiguration>
TellunTunnelConfiguration::from(const std::optional<platform::tunnel::ProviderProtocol>& protocolConfiguration) {
    // Both are dereferenced further down, so this check has to come first.
    if (!protocolConfiguration || !protocolConfiguration->providerConfiguration)
        return fail(Failure::invalidProtocolConfiguration);
    TellunTunnelConfiguration result;
    // An absent name becomes an empty one, so that one check covers both; the password below is
    // treated alike.
    result.username = protocolConfiguration->username.value_or("");
    if (result.username.empty()) return fail(Failure::missingUsername);
    result.password = exctractPasswordFromKeychain(protocolConfiguration->passwordReference).value_or("");
    if (result.password.empty()) return fail(Failure::missingPassword);

    const Reader profile(*protocolConfiguration->providerConfiguration);
    auto hostname = profile.text(VpnSettingsKey::serverHostname);
    if (!hostname) return fail(Failure::missingServerHostname);
    result.serverHostname = std::move(*hostname);
    result.serverIP = profile.text(VpnSettingsKey::serverIP);
    result.serverType = profile.oneOf<KRClusterType>(VpnSettingsKey::serverType);
    // Without options the flag keeps its default, false.
    if (const auto options = profile.text(VpnSettingsKey::options))
        result.isVallorinEnabled = KRVPNProviderConfiguration::Options::parse(options).isVallorinEnabled;
    // The DNS servers come from the constants and not from the profile. The flag chooses the list,
    // so it must have been read by now.
    result.dnsServers = result.isVallorinEnabled ? Constants::VPN::valLorinDnsServers() : Constants::VPN::dnsServers();

    result.selfhealingAPIAddress = profile.text(VpnSettingsKey::selfhealingAPIAddress);
    result.selfhealingAPIHostname = profile.text(VpnSettingsKey::selfhealingAPIHostname);
    result.selfhealingAPIPort = profile.number(VpnSettingsKey::selfhealingAPIPort);
    result.selfhealingTimeout = profile.number(VpnSettingsKey::selfhealingTimeout);
    // Another server would give the user another address than the one that was chosen or bought.
    const bool hasFixedAddress =
        result.serverType == KRClusterType::static_ || result.serverType == KRClusterType::dedicatedIp;
    // A fixed address puts 0 in place of whatever the profile says: with 30 in the profile, a
    // static server gets 0 and a server of another type 30. A missing or unknown type counts as
    // not fixed.
    result.selfhealingCheckInterval =
        hasFixedAddress ? std::optional(0) : profile.number(VpnSettingsKey::selfhealingCheckInterval);

    // Only a missing or unreadable number is an error here and for the worker count; a 0 is taken
    // as it stands.
    auto serverTimeout = profile.number(VpnSettingsKey::serverTimeout);
    if (!serverTimeout) return fail(Failure::missingServerTimeout);
    result.serverTimeout = *serverTimeout;
    auto workerCount = profile.number(VpnSettingsKey::workerCount);
    if (!workerCount) return fail(Failure::missingWorkerCount);
    result.workerCount = *workerCount;
    // Stays absent if the profile has none. That is kept apart from a default, because a
    // connection then knows that it must measure.
    result.linkMTU = profile.number(VpnSettingsKey::tunMTU);
    result.preferredControlTransport =
        profile.oneOf<ControlTransportPreference>(VpnSettingsKey::tellunControlTransport);
    return result;
}

std::string TellunTunnelConfiguration::description() const {
    std::vector<std::string> quoted;
    // Quoted one by one, so that servers a and b read as ["a", "b"] and an empty entry can still
    // be seen.
    for (const std::string& server : dnsServers) quoted.push_back('"' + server + '"');
    return fmt::format("valLorin: {}, dns: [{}], server: {}, shAddress: {}, shHostname: {}", isVallorinEnabled,
                       fmt::join(quoted, ", "), serverHostname, selfhealingAPIAddress.value_or("nil"),
                       selfhealingAPIHostname.value_or("nil"));
}

// Every failure gives nothing instead of an error, which the configuration then reports as a
// missing password.
std::optional<std::string> exctractPasswordFromKeychain(const std::optional<platform::Bytes>& having) {
    // Logged synchronously, so the reason is written before the caller reports its own error.
    auto log = [](const std::string& message) { tunnelLogger().error(message, {.async = false}); };
    if (!having) {
        log("No persistent reference to the Keychein item was provided");
        return std::nullopt;
    }
    auto items = platform::store::Keychain::standard()->find({.persistentReference = *having});
    if (!items) {
        log("Unable to extract secret data from Keychain: " + items.error().text());
        return std::nullopt;
    }
    // The first item is taken without a look at the count: front() relies on find giving an error,
    // not an empty list, when nothing matches.
    const platform::Bytes& value = items->front().value;
    if (value.empty()) {
        log("Unable to extract secret data from Keychain: secret data is empty");
        return std::nullopt;
    }
    // A password must be text; other bytes are treated as if there were none.
    if (!coding::isUtf8(value)) return std::nullopt;
    return std::string(platform::textOf(value));
}

} // namespace kestovane
