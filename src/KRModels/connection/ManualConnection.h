#pragma once
// Connections that the user sets up by hand: up to three, each with a protocol and credentials of its own.
// `ManualConnectionData` is the record of one.

#include "KRModels/connection/KRVPNProtocol.h"

namespace kestovane {

CODING_ENUM_NAMES(ManualConnectionProtocol, ikev2, openVpnUDP, openVpnTCP)

/// "OpenVPN/UDP"
std::string title(ManualConnectionProtocol);
std::int64_t defaultPort(ManualConnectionProtocol);
TransportProtocol transportProtocol(ManualConnectionProtocol);

CODING_ENUM_NAMES(ManualConnectionKeychainKeys, manualConnectionOne, manualConnetionTwo, manualConnectionThree)

/// The keychain items of a connection's credentials.
std::string usernameKey(ManualConnectionKeychainKeys);
std::string passwordKey(ManualConnectionKeychainKeys);

} // namespace kestovane
