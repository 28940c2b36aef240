#pragma once
// What a VPN profile of each protocol is made from. The application fills one in, by its fields' names, when it sets up
// a profile:
//
//     IkeConfig config{.username = user, .password = password, .serverAddress = "a.example"};

#include "KRModels/api/KRClusterType.h"
#include "KRModels/connection/KRVPNProtocol.h"
#include "KRModels/connection/VPNSettings.h"
#include "platform/Bytes.h"

#include <memory>
#include <unistd.h>

namespace kestovane {

struct TellunConfig {
    std::optional<std::string> name; // for the user's eyes
    std::string serverAddress; // host name or address
    std::optional<std::string> serverIPAddress;
    std::optional<KRClusterType> serverType;
    std::string username;
    std::string password;
    std::optional<platform::Bytes> passwordPersistentRef; // in the keychain
    std::string bundleIdentifier; // of the protocol's extension
    std::optional<std::string> remoteIdentifier; // what the server calls itself
    std::uint16_t port = 0;
    std::shared_ptr<VPNSettings> vpnSettings = std::make_shared<VPNSettings>();
    bool isCustomConfig = false;
};

struct IkeConfig {
    std::optional<std::string> name;
    std::string username;
    std::string password;
    std::string serverAddress;
    std::optional<KRClusterType> serverType;
    std::optional<std::string> remoteIdentifier;
    std::optional<platform::Bytes> passwordPersistentRef;
    std::shared_ptr<VPNSettings> vpnSettings = std::make_shared<VPNSettings>();
    bool isCustomConfig = false;
};

struct OpenVPNConfig {
    std::optional<std::string> name;
    std::string serverAddress;
    std::optional<KRClusterType> serverType;
    std::string username;
    std::string password;
    std::optional<platform::Bytes> passwordPersistentRef;
    std::string bundleIdentifier;
    std::optional<std::string> remoteIdentifier;
    TransportProtocol transportProtocol = TransportProtocol::udp;
    std::uint16_t port = 0;
    bool isObfuscated = false;
    std::shared_ptr<VPNSettings> vpnSettings = std::make_shared<VPNSettings>();
    bool isCustomConfig = false;
    std::optional<std::int64_t> mtu;
};

struct WGConfig {
    std::uint32_t uid = ::getuid(); // of the user that makes the record
    std::optional<std::string> name;
    std::string serverAddress;
    std::optional<KRClusterType> serverType;
    std::int64_t port = 0;
    std::string serverPubKey;
    std::string peer2PubKey;
    std::string username;
    std::string password;
    std::string privateKey; // the client's own
    std::string bundleIdentifier;
    std::optional<std::string> remoteIdentifier;
    std::shared_ptr<VPNSettings> vpnSettings = std::make_shared<VPNSettings>();
    bool isCustomConfig = false;
};

} // namespace kestovane
