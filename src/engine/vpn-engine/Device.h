#pragma once
// The data plane: carries IP packets between the tunnel interface and the VPN server, as sealed UDP datagrams.

#include "engine/vpn-engine/TransporterDecrypt.h"
#include "engine/vpn-engine/TransporterEncrypt.h"
#include "platform/SecretBytes.h"

namespace engine::vpn_engine {

/// The interface to use: the host's descriptor, or one of this name that is made when there is none.
struct TunHandle {
    std::string IfName;
    int FD = 0;
};

struct DeviceTUNConfig {
    int Count = 1; // of interfaces; there can be only one
    std::string AddressCIDR;
    std::optional<TunHandle> Handle;
    int MTU = 0;
};

struct DeviceConnConfig {
    std::string ListenAddr; // of a server's device; not supported
    SocketCallback Callback;
    std::string PeerAddr;             // IPv4 literal
    std::vector<std::uint32_t> Ports; // one connection each
};

/// How many threads carry packets out, and in. 0 or less: 1. One is the fastest for a single flow.
struct DeviceTransporterConfig {
    int EncryptCount = 1;
    int DecryptCount = 1;
};

struct DeviceEncryptionConfig {
    crypto::Algorithm Algorithm = crypto::Algorithm::aegis256X2;
    platform::SecretBytes Secret;
    bool IsServer = false;
};

/// Made, started once, changed while it runs, stopped. All operations may come from any thread.
class Device {
public:
    static platform::Result<std::unique_ptr<Device>> NewDevice(const DeviceTUNConfig&, const DeviceConnConfig&,
                                                               const DeviceTransporterConfig&,
                                                               const DeviceEncryptionConfig&);
    ~Device() { Stop(); }

    void Start();

    /// Connects to the server anew, from sockets of today's network. Without ports to the same address and ports;
    /// what then can't be dialled, or not past the tunnel, keeps its old socket. With a new address all is changed, or
    /// nothing.
    platform::Result<> UpdateConn(const std::string& address, const std::vector<std::uint32_t>& ports);

    /// From then on packets are sealed and opened with the new key only.
    platform::Result<> UpdateEncryption(const DeviceEncryptionConfig&);

    /// The handler sees every DNS query that leaves, until `DisableDNSFilter` or `Stop` closes it.
    platform::Result<> EnableDNSFilter(std::shared_ptr<DNSPacketHandler>);
    platform::Result<> DisableDNSFilter();

    // For the handler: a query that it has kept goes on to the server, when there is room, and an answer to the
    // computer: false when that is lost.
    void SendToServer(platform::ByteView packet) const { encrypt_.send(packet); }
    bool WriteToTunnel(platform::ByteView packet) const { return tunnel_.tun.write(packet); }

    /// Sends a packet over each connection.
    void SendOverAll(platform::ByteView packet) const { encrypt_.sendOverAll(packet); }

    /// Returns when all threads have ended, within some 100 ms. The interface's descriptor stays the host's.
    void Stop();

private:
    using Connections = std::vector<std::unique_ptr<ConnClient>>;
    Device(platform::Descriptor tun, std::string name, Connections, const DeviceTransporterConfig&);

    Tunnel tunnel_;
    const Connections connections_;
    platform::Published<crypto::Send> sendEncryption_;
    platform::Published<crypto::Receive> recvEncryption_;
    platform::Published<DNSPacketHandler> dnsHandler_;
    std::mutex updating_; // the connections
    std::mutex dnsSwitching_; // the handler
    const DeviceTransporterConfig workers_;
    TransporterEncrypt encrypt_;
    TransporterDecrypt decrypt_;
};

} // namespace engine::vpn_engine
