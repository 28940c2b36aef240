/*
 * Gives each hand-made connection's protocol its title, default port and transport, and each of
 * the three connections the names of its keychain items.
 */
#include "KRModels/connection/ManualConnection.h"

#include "KRModels/AppFoundation/Constants.h"

namespace kestovane {

using enum ManualConnectionProtocol;

std::string title(ManualConnectionProtocol protocol) {
    switch (protocol) {
    case ikev2: return "IKEv2";
    case openVpnUDP: return "OpenVPN/UDP";
    case openVpnTCP: return "OpenVPN/TCP";
    }
    // Reached only by a value outside the enum, as each case returns.
    return "";
}

std::int64_t defaultPort(ManualConnectionProtocol protocol) {
    switch (protocol) {
    case ikev2: return Constants::VPN::ikePort;
    case openVpnUDP: return Constants::VPN::openUdpPort;
    case openVpnTCP: return Constants::VPN::openTcpPort;
    }
    return 0;
}

TransportProtocol transportProtocol(ManualConnectionProtocol protocol) {
    return protocol == openVpnTCP ? TransportProtocol::tcp : TransportProtocol::udp;
}

namespace {

const char* suffix(ManualConnectionKeychainKeys connection) {
    constexpr const char* suffixes[] = {"One", "Two", "Three"};
    // The enum's order picks the text, so reordering its cases would point a connection at another
    // one's credentials.
    return suffixes[static_cast<int>(connection)];
}

} // namespace

// The second connection gives "manualConnectionUsernameTwo". Stored items are found by this exact
// text.
std::string usernameKey(ManualConnectionKeychainKeys connection) {
    return std::string("manualConnectionUsername") + suffix(connection);
}
std::string passwordKey(ManualConnectionKeychainKeys connection) {
    return std::string("manualConnectionPassword") + suffix(connection);
}

} // namespace kestovane
