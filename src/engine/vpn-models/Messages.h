#pragma once
// The JSON bodies of the control plane and of the self-healing service. All keys are always written, in the order
// of the lists; reading leaves a field without a key as it is here.

#include "coding/Record.h"
#include "platform/Bytes.h"

#include <string>

namespace engine::vpn_models {

using platform::Bytes;

/// POST /connect
struct ConnectClientMessage {
    std::string username;
    std::string password;
    Bytes curveKey;
    Bytes kemKey;
    std::int64_t linkMTU = 0; // what the client can carry inside the tunnel
    std::int64_t encryptionAlgorithm = 0;
    std::int64_t encryptTransportCount = 0;
    std::int64_t decryptTransportCount = 0;
    std::int64_t tunReaderCount = 0;
    std::int64_t udpReaderCount = 0;
    std::int64_t expectedMultistream = 0;
    CODING_RECORD_KEYS(ConnectClientMessage, (username, "username"), (password, "password"), (curveKey, "curve_key"),
                       (kemKey, "kem_key"), (linkMTU, "link_mtu"), (encryptionAlgorithm, "encryption_algorithm"),
                       (encryptTransportCount, "encrypt_transport_count"),
                       (decryptTransportCount, "decrypt_transport_count"), (tunReaderCount, "tun_reader_count"),
                       (udpReaderCount, "udp_reader_count"), (expectedMultistream, "expected_multistream"))
    static constexpr bool codingDefaults = true;
};

/// POST /rekey
struct RekeyClientMessage {
    std::string sessionID;
    std::string username;
    std::string password;
    Bytes curveKey;
    Bytes kemKey;
    std::int64_t linkMTU = 0; // this and what follows stays 0 in a rekey
    std::int64_t encryptTransportCount = 0;
    std::int64_t decryptTransportCount = 0;
    std::int64_t tunReaderCount = 0;
    std::int64_t udpReaderCount = 0;
    CODING_RECORD_KEYS(RekeyClientMessage, (sessionID, "session_id"), (username, "username"), (password, "password"),
                       (curveKey, "curve_key"), (kemKey, "kem_key"), (linkMTU, "link_mtu"),
                       (encryptTransportCount, "encrypt_transport_count"),
                       (decryptTransportCount, "decrypt_transport_count"), (tunReaderCount, "tun_reader_count"),
                       (udpReaderCount, "udp_reader_count"))
    static constexpr bool codingDefaults = true;
};

/// POST /update
struct UpdateClientMessage {
    std::string sessionID;
    std::string username;
    std::string password;
    CODING_RECORD_KEYS(UpdateClientMessage, (sessionID, "session_id"), (username, "username"), (password, "password"))
    static constexpr bool codingDefaults = true;
};

/// POST /disconnect
struct DisconnectClientMessage {
    std::string username;
    std::string password;
    std::string sessionID;
    CODING_RECORD_KEYS(DisconnectClientMessage, (username, "username"), (password, "password"),
                       (sessionID, "session_id"))
    static constexpr bool codingDefaults = true;
};

/// The answer to /connect and /rekey.
struct SessionServerMessage {
    std::string exitIP;
    std::vector<std::uint32_t> ports; // UDP, of the data plane
    std::string internalAddress;      // the client's, inside the tunnel: "10.8.0.2/16"
    std::string peerAddress;          // the server's, likewise
    std::string sessionID;
    Bytes curveKey;
    Bytes cipherText;
    std::int64_t tunnelMTU = 0;
    std::int64_t rekeyIntervalSeconds = 0;
    std::int64_t rekeyGracePeriod = 0; // seconds after the due time; 0 or less: 60
    CODING_RECORD_KEYS(SessionServerMessage, (exitIP, "exit_ip"), (ports, "ports"),
                       (internalAddress, "internal_address"), (peerAddress, "peer_address"), (sessionID, "session_id"),
                       (curveKey, "curve_key"), (cipherText, "cipher_text"), (tunnelMTU, "tunnel_mtu"),
                       (rekeyIntervalSeconds, "rekey_interval_seconds"), (rekeyGracePeriod, "rekey_grace_period"))
    static constexpr bool codingDefaults = true;
};

/// POST /selfheal: which host a new address is wanted for.
struct SelfhealingRequest {
    std::string target;
    CODING_RECORD(SelfhealingRequest, target)
    static constexpr bool codingDefaults = true;
};

struct SelfhealingResponse {
    std::vector<std::string> ips;
    CODING_RECORD(SelfhealingResponse, ips)
    static constexpr bool codingDefaults = true;
};

} // namespace engine::vpn_models
