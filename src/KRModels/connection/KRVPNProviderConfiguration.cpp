/*
 * Translates between connection settings and the property map that a VPN profile stores. One read
 * overload chooses or makes up the map for the kind of protocol and has the options parsed; the
 * other takes protocol, transport and port from the map and fills gaps with defaults.
 * defaultProviderConfiguration goes the opposite way. The options travel as one text, which
 * Options::rawValue writes and Options::parse reads, so the two must change together.
 */
#include "KRModels/connection/KRVPNProviderConfiguration.h"

#include "KRModels/connection/VpnSettingsKey.h"
#include "platform/Number.h"
#include "platform/Overloaded.h"

#include <ranges>

namespace kestovane {

using platform::Property;
using platform::PropertyMap;
using platform::tunnel::VpnProfile;
using platform::tunnel::VpnStatus;
using Options = KRVPNProviderConfiguration::Options;

namespace {

const Property* find(const PropertyMap& map, const char* key) {
    auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

// A missing value, one that is no text and a text that names no case all give nothing.
template <coding::ListedEnum E>
std::optional<E> enumerated(const Property* value) {
    const std::string* text = value ? value->as<std::string>() : nullptr;
    return text ? coding::fromRaw<E>(*text) : std::nullopt;
}

template <class T>
std::optional<T> number(const Property* value) {
    return value ? value->truncated<T>() : std::nullopt;
}

// Tells the numbers from a server's UUID, whose hyphens make it fail. An empty text would pass,
// but parse has dropped empty pieces before it asks.
bool isPlainNumber(const std::string& text) { return text.find_first_not_of("0123456789") == text.npos; }

/// Connected, or on the way, by hand and not on demand.
bool isUpByHand(const VpnProfile& profile) {
    bool isUp = profile.status == VpnStatus::connecting || profile.status == VpnStatus::connected ||
                profile.status == VpnStatus::reasserting;
    return isUp && !profile.isOnDemandEnabled;
}

KRVPNProviderConfiguration read(const PropertyMap& map, Options options) {
    KRVPNProviderConfiguration configuration;
    configuration.options = std::move(options);
    configuration.vpnProtocol = enumerated<KRVPNProtocol>(find(map, VpnSettingsKey::vpnProtocol));
    configuration.transportLayer = enumerated<KRVPNTransportLayer>(find(map, VpnSettingsKey::transportLayer));
    if (configuration.vpnProtocol) {
        // The default transport depends on a known protocol. Without one, the transport and port
        // stay empty unless the map holds them.
        if (!configuration.transportLayer) configuration.transportLayer = KRVPNTransportLayer::udp;
        configuration.port = defaultPort(*configuration.transportLayer, *configuration.vpnProtocol);
    }
    // The stored flag comes first, then that of the default port, then false. This has to be
    // settled before the stored port replaces the default one below.
    bool isObfuscated = number<bool>(find(map, VpnSettingsKey::isPortObfuscated))
                            .value_or(configuration.port && configuration.port->isObfuscated);
    if (auto port = number<std::uint16_t>(find(map, VpnSettingsKey::port)))
        configuration.port = {*port, isObfuscated};
    else if (configuration.port)
        configuration.port->isObfuscated = isObfuscated;
    return configuration;
}

KRVPNProviderConfiguration read(const platform::tunnel::ProtocolConfiguration& protocol, const VpnProfile* profile) {
    return std::visit(platform::Overloaded{
                          [&](const platform::tunnel::ProviderProtocol& provider) {
                              PropertyMap map = provider.providerConfiguration.value_or(PropertyMap());
                              return read(map, Options::parse(find(map, VpnSettingsKey::options), profile));
                          },
                          [&](const platform::tunnel::IpsecProtocol& ipsec) {
                              // These texts must equal the raw values of ike and udp, or the
                              // lookup finds nothing. From them the other overload derives port
                              // 4500.
                              PropertyMap map = {{VpnSettingsKey::vpnProtocol, "IKEv2"},
                                                 {VpnSettingsKey::transportLayer, "udp"}};
                              // Here the options text is kept in the local identifier and not in a
                              // map.
                              return read(map, Options::parse(ipsec.localIdentifier, profile));
                          },
                          [&](const platform::tunnel::ForeignProtocol&) {
                              // With an empty map and no options text, protocol, transport and
                              // port stay empty and the options keep their defaults.
                              return read(PropertyMap(), Options::parse(nullptr, profile));
                          },
                      },
                      protocol);
}

} // namespace

// MARK: options

std::string Options::rawValue() const {
    // Without a server the text starts with the on-demand number: ethernetOnly with the flag set
    // makes "4,1". With one, the UUID and a comma come before that.
    std::string text = vpnServerID ? vpnServerID->text() + "," : "";
    text += std::to_string(coding::rawValue(connectOnDemandOption));
    return text + (isVallorinEnabled ? ",1" : ",0");
}

Options Options::parse(const std::optional<std::string>& rawValue, const VpnProfile* profile) {
    Options options;
    if (!rawValue) return options;
    // A UUID's text has 36 characters. A shorter text such as "4,1" is passed whole and yields no
    // server.
    options.vpnServerID = platform::Uuid::parse(std::string_view(*rawValue).substr(0, 36));

    std::vector<std::string> pieces;
    // Dropping empty pieces moves the later ones forward, so ",4,1" reads like "4,1".
    for (auto piece : std::views::split(*rawValue, ','))
        if (!piece.empty()) pieces.emplace_back(piece.begin(), piece.end());
    // The server comes first, unless there was none to write.
    if (!pieces.empty() && !isPlainNumber(pieces.front())) pieces.erase(pieces.begin());

    // When the profile is up while its on-demand switch is off, the stored option is passed over
    // and the default stays. The piece remains in the list, so the flag is still found at index 1.
    if (!pieces.empty() && !(profile && isUpByHand(*profile))) {
        // A piece that can't be read as a number leaves the default, whereas a number that stands
        // for no option, such as 3, gives off.
        if (auto raw = platform::numberIn<std::uint8_t>(pieces.front()))
            options.connectOnDemandOption =
                coding::fromRaw<KRVPNConnectOnDemandOption>(*raw).value_or(KRVPNConnectOnDemandOption::off);
    }
    // Any number but 0 sets the flag and an unreadable piece clears it; only a missing piece
    // leaves the default.
    if (pieces.size() > 1) options.isVallorinEnabled = platform::numberIn<std::uint8_t>(pieces[1]).value_or(0) != 0;
    return options;
}

Options Options::parse(const Property* any, const VpnProfile* profile) {
    const std::string* text = any ? any->as<std::string>() : nullptr;
    return parse(text ? std::optional(*text) : std::nullopt, profile);
}

Options Options::from(const KRVPNSettingsProtocol& settings, std::optional<platform::Uuid> vpnServerID) {
    // The settings supply the flag alone; the on-demand option is on whatever they say.
    return {vpnServerID, KRVPNConnectOnDemandOption::on, settings.isVallorinOn.get()};
}

Options Options::from(const KRVPNSettingsProtocol& settings, const VPNServerData* vpnServer) {
    return from(settings, vpnServer ? vpnServer->locationId : std::nullopt);
}

std::string Options::description() const {
    return "Options(vpnServerID: " + (vpnServerID ? vpnServerID->text() : "none") +
           ", connectOnDemandOption: " + kestovane::description(connectOnDemandOption) +
           ", isVallorinEnabled: " + (isVallorinEnabled ? "true" : "false") + ")";
}

// MARK: configuration

KRVPNProviderConfiguration KRVPNProviderConfiguration::from(const PropertyMap& providerConfiguration) {
    return read(providerConfiguration, Options::parse(find(providerConfiguration, VpnSettingsKey::options)));
}

KRVPNProviderConfiguration
KRVPNProviderConfiguration::from(const platform::tunnel::ProtocolConfiguration& protocolConfiguration) {
    // Without a profile there is no telling whether the connection was made by hand, so the stored
    // on-demand option is taken as it stands.
    return read(protocolConfiguration, nullptr);
}

KRVPNProviderConfiguration KRVPNProviderConfiguration::from(const VpnProfile& vpnManager) {
    // A profile without a protocol configuration is read like a foreign one. The profile goes
    // along because its status can overrule the stored on-demand option.
    return read(vpnManager.protocolConfiguration.value_or(platform::tunnel::ForeignProtocol()), &vpnManager);
}

KRVPNProviderConfiguration KRVPNProviderConfiguration::from(const KRVPNSettingsProtocol& settings,
                                                            std::optional<platform::Uuid> vpnServerID) {
    // The port comes straight from the settings and is not compared with the protocol; the
    // defaults of read play no part here.
    return {settings.vpnProtocol.get(), settings.transportLayer.get(), settings.port.get(),
            Options::from(settings, vpnServerID)};
}

KRVPNProviderConfiguration KRVPNProviderConfiguration::from(const KRVPNSettingsProtocol& settings,
                                                            const VPNServerData* vpnServer) {
    return from(settings, vpnServer ? vpnServer->locationId : std::nullopt);
}

KRVPNProviderConfiguration KRVPNProviderConfiguration::from(const KRVPNProviderConfiguration* previous,
                                                            const KRVPNSettingsProtocol& settings,
                                                            const VPNServerData* vpnServer) {
    // Only the server's identifier survives from the previous configuration; the rest is taken
    // anew. If a server is given but has no locationId, the result has no identifier either, and
    // the previous one is not consulted.
    if (!vpnServer && previous) return from(settings, previous->options.vpnServerID);
    return from(settings, vpnServer);
}

// Empty fields are left out of the map, and reading it back may fill them with defaults.
PropertyMap KRVPNProviderConfiguration::defaultProviderConfiguration() const {
    PropertyMap map;
    if (vpnProtocol) map[VpnSettingsKey::vpnProtocol] = std::string(coding::rawValue(*vpnProtocol));
    if (transportLayer) map[VpnSettingsKey::transportLayer] = std::string(coding::rawValue(*transportLayer));
    if (port) {
        map[VpnSettingsKey::port] = port->port;
        // Written even when false: for openVPN a missing flag would be read back as true, from the
        // default port.
        map[VpnSettingsKey::isPortObfuscated] = port->isObfuscated;
    }
    map[VpnSettingsKey::options] = options.rawValue();
    return map;
}

std::string KRVPNProviderConfiguration::description() const {
    auto text = [](const auto& raw) { return raw ? std::string(coding::rawValue(*raw)) : "none"; };
    return "KRVPNProviderConfiguration(vpnProtocol: " + text(vpnProtocol) +
           ", transportLayer: " + text(transportLayer) + ", port: " + (port ? kestovane::description(*port) : "none") +
           ", options: " + options.description() + ")";
}

} // namespace kestovane
