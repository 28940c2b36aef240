#pragma once

namespace kestovane {

// The keys of the options with which the application starts a connection.
inline constexpr const char* kNEVPNConnectionStartOptionServerAddress = "kr_server_address";
inline constexpr const char* kNEVPNConnectionStartOptionTransportLayer = "kr_transport_layer";
inline constexpr const char* kNEVPNConnectionStartOptionPort = "kr_port";
inline constexpr const char* kNEVPNConnectionStartOptionIsPortObfuscated = "kr_port_is_obfuscated";

} // namespace kestovane
