#pragma once
// The keys of a VPN profile's provider configuration, and of the options that a start may carry.

namespace kestovane::VpnSettingsKey {

// Provider configuration. A value of another type counts as missing.
inline constexpr const char* vpnProtocol = "vanto_vpn_protocol";         // a KRVPNProtocol's text
inline constexpr const char* transportLayer = "vanto_transport_layer";   // "udp" or "tcp"
inline constexpr const char* port = "vanto_port";                        // number
inline constexpr const char* isPortObfuscated = "vanto_port_isObfuscated"; // Boolean
inline constexpr const char* options = "vanto_options"; // text of KRVPNProviderConfiguration::Options
inline constexpr const char* serverHostname = "server_hostname"; // text; no tunnel without it
inline constexpr const char* serverIP = "server_ip";             // text
inline constexpr const char* serverType = "server_type";         // a KRClusterType's text
inline constexpr const char* selfhealingAPIHostname = "selfhealing_api_hostname"; // text
inline constexpr const char* selfhealingAPIAddress = "selfhealing_api_address";   // text
inline constexpr const char* selfhealingAPIPort = "selfhealing_api_port";         // number
inline constexpr const char* selfhealingTimeout = "selfhealing_timeout";          // seconds
inline constexpr const char* selfhealingCheckInterval = "selfhealing_check_interval"; // seconds
inline constexpr const char* serverTimeout = "server_timeout"; // seconds; no tunnel without it
/// Number: the largest packet that reaches the server, from 1380 to 1440, and measured by the tunnel when it's missing.
/// Despite the name, the tunnel's own MTU is 76 smaller.
inline constexpr const char* tunMTU = "tun_mtu";
inline constexpr const char* workerCount = "worker_count"; // number; no tunnel without it
inline constexpr const char* tellunControlTransport = "tellun_control_transport"; // a ControlTransportPreference's text

// Provider configuration of the DNS-only tunnel.
inline constexpr const char* webContentBlockerCredentialsRef = "wcb_credentials_ref"; // keychain reference: bytes

// Start options.
inline constexpr const char* isWebContentBlockerEnabled = "is_wcb_enabled"; // Boolean
inline constexpr const char* webContentBlockerInitialCategories = "wcb_initial_categories"; // the categories' mask
inline constexpr const char* webContentBlockerFilterApiAddress = "wcb_filter_api_address"; // text

// For the application's own use.
inline constexpr const char* serverAddress = "server_address";
inline constexpr const char* remoteIdentifier = "remote_identifier";
inline constexpr const char* isCustomConfig = "custom_config";
inline constexpr const char* isRestricted = "is_restricted";
inline constexpr const char* vpnSessionInfo = "vpn_session_info";
inline constexpr const char* mtu = "vpn_mtu";

} // namespace kestovane::VpnSettingsKey
