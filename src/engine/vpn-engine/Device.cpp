/*
 * Builds the data plane and changes it while packets flow. `NewDevice` prepares the keys, the
 * interface and the connections in turn, and stores the keys before `Start` can launch a worker.
 * Both transporters hold references to the slots for keys, sockets and handler, and load from them
 * as they work, so an update swaps a slot and leaves the threads running. Connection changes and
 * handler changes each have a mutex of their own, which the workers do not take.
 */
#include "engine/vpn-engine/Device.h"

#include "engine/log/Logger.h"
#include "engine/vpn-engine/utils/SetupTUN.h"

namespace engine::vpn_engine {

using platform::fail;
using platform::Result;

namespace {

Result<> validate(const DeviceTUNConfig& config) {
    if (config.Count > 1) return fail("tun Count > 1 is only supported on Linux");
    if (!config.Handle) return fail("tun handle is required");
    if (config.AddressCIDR.empty()) return fail("tun address cidr is required");
    if (config.MTU <= 0) return fail("tun mtu is required");
    return {};
}

// The address itself is not examined here; a peer that is no IPv4 literal fails later, when it is
// dialled.
Result<> validate(const DeviceConnConfig& config) {
    if (config.ListenAddr.empty() && config.PeerAddr.empty())
        return fail("ListenAddr and PeerAddr cannot be both empty");
    if (!config.Callback) return fail("callback function is required");
    if (config.Ports.empty()) return fail("no ports specified");
    return {};
}

struct Encryption {
    std::shared_ptr<crypto::Send> send;
    std::shared_ptr<crypto::Receive> receive;
};

// Both directions are made from one secret before the caller gets either, so a failure can't leave
// a new sending key beside an old receiving one.
Result<Encryption> createEncryption(const DeviceEncryptionConfig& config) {
    if (config.Secret.empty()) return fail("secret is required");
    auto send = crypto::Send::NewSend(config.Algorithm, config.IsServer, config.Secret);
    if (!send) return fail("send encryption", send.error());
    auto receive = crypto::Receive::NewReceive(config.Algorithm, config.IsServer, config.Secret);
    if (!receive) return fail("recv encryption", receive.error());
    return Encryption{std::move(*send), std::move(*receive)};
}

// Connection i belongs to `Ports[i]`, an order that `UpdateConn` relies on. One port that fails
// ends the whole attempt, and the connections made before it are closed with the vector.
Result<std::vector<std::unique_ptr<ConnClient>>> createConnections(const DeviceConnConfig& config) {
    std::vector<std::unique_ptr<ConnClient>> connections;
    for (const std::uint32_t port : config.Ports) {
        if (port == 0) return fail("invalid port");
        if (!config.ListenAddr.empty()) {
            log::Debug("Listening for UDP on {}...", config.ListenAddr);
            return fail("server mode not supported for this OS");
        }
        auto connection = ConnClient::dial(config.PeerAddr, port, config.Callback);
        if (!connection) return fail(connection.error());
        connections.push_back(std::move(*connection));
    }
    return connections;
}

} // namespace

// The transporters are given references to the tunnel, the connections and the slots, so these
// members must stay declared before them. Worker counts below 1 are raised to 1: with none,
// nothing would be carried in that direction.
Device::Device(platform::Descriptor tun, std::string name, Connections connections,
               const DeviceTransporterConfig& workers)
    : tunnel_(std::move(tun), std::move(name)), connections_(std::move(connections)),
      workers_{std::max(workers.EncryptCount, 1), std::max(workers.DecryptCount, 1)},
      encrypt_(tunnel_, connections_, sendEncryption_, dnsHandler_), decrypt_(tunnel_, connections_, recvEncryption_) {}

Result<std::unique_ptr<Device>> Device::NewDevice(const DeviceTUNConfig& tunConfig, const DeviceConnConfig& connConfig,
                                                  const DeviceTransporterConfig& transporterConfig,
                                                  const DeviceEncryptionConfig& encryptionConfig) {
    // The secret is checked before anything is done to the interface, so a bad one fails without
    // touching it.
    auto encryption = createEncryption(encryptionConfig);
    if (!encryption) return fail(encryption.error());

    // This must come before the next line, which dereferences the optional handle.
    if (auto valid = validate(tunConfig); !valid) return fail(valid.error());
    const TunHandle& handle = *tunConfig.Handle;
    auto tun = utils::SetupTUN(handle.FD, handle.IfName, tunConfig.AddressCIDR, tunConfig.MTU);
    if (!tun) return fail(tun.error());
    log::Debug("Creating new tunnel. TUN FD: {}", tun->get());
    // An interface that was made here may have got another name than it was asked for.
    std::string name = platform::tunDeviceName(tun->get());
    if (name.empty()) name = handle.IfName;

    if (auto valid = validate(connConfig); !valid) return fail(valid.error());
    auto connections = createConnections(connConfig);
    if (!connections) return fail(connections.error());

    std::unique_ptr<Device> device(
        new Device(std::move(*tun), std::move(name), std::move(*connections), transporterConfig));
    // The workers use the loaded key without a null check, so both slots have to be filled before
    // `Start`.
    device->sendEncryption_.store(std::move(encryption->send));
    device->recvEncryption_.store(std::move(encryption->receive));
    log::Debug("TUNs: {}", 1);
    log::Debug("Conns: {}", device->connections_.size());
    log::Debug("Decrypt: {}", device->workers_.DecryptCount);
    log::Debug("Encrypt: {}", device->workers_.EncryptCount);
    return device;
}

void Device::Start() {
    encrypt_.start(workers_.EncryptCount);
    decrypt_.start(workers_.DecryptCount);
}

// Works in two passes: first it dials every connection, then it puts the new sockets to use. With
// ports given, a failure returns during the first pass, and the sockets dialled so far close
// unused. Without ports, a connection that can't be dialled has an empty entry and is skipped in
// the second pass. The lock keeps two updates from mixing their results.
Result<> Device::UpdateConn(const std::string& address, const std::vector<std::uint32_t>& ports) {
    std::lock_guard guard(updating_);
    // The number of connections is fixed for the life of the device, as the workers index them
    // without a lock. With 3 connections, 2 ports fail with "invalid peer count 2; expected 0 /
    // 3".
    if (!ports.empty() && ports.size() != connections_.size())
        return fail("invalid peer count " + std::to_string(ports.size()) + "; expected 0 / " +
                    std::to_string(connections_.size()));

    std::vector<std::optional<ConnClient::Redialled>> dialled(connections_.size());
    for (std::size_t i = 0; i < connections_.size(); ++i) {
        std::optional<std::string> peer;
        if (!ports.empty()) {
            auto text = peerText(address, ports[i]);
            if (!text) return fail("reconnect peer", text.error());
            peer = std::move(*text);
        }
        auto redialled = connections_[i]->redial(peer);
        if (redialled) {
            dialled[i] = std::move(*redialled);
            continue;
        }
        log::Warn("reconnect peer: {}", redialled.error().text());
        // Packets under the new server's key must not go to the old one.
        if (peer) return fail("reconnect peer", redialled.error());
    }
    for (std::size_t i = 0; i < connections_.size(); ++i)
        if (dialled[i]) connections_[i]->use(std::move(*dialled[i]));
    // The receiving side polls a list of descriptors that it has copied, and would go on waiting
    // at the old ones without this. The sending side loads the socket for each send and needs no
    // notice.
    decrypt_.connectionsChanged();
    return {};
}

// Both halves exist before either is stored, so a bad secret leaves the old key at work. A batch
// that has already loaded its key is finished with that one.
Result<> Device::UpdateEncryption(const DeviceEncryptionConfig& config) {
    auto encryption = createEncryption(config);
    if (!encryption) return fail(encryption.error());
    recvEncryption_.store(std::move(encryption->receive)); // first, for the answers
    sendEncryption_.store(std::move(encryption->send));
    return {};
}

// The lock makes the check and the store one step. A handler is not replaced in place, since the
// old one would then never be closed.
Result<> Device::EnableDNSFilter(std::shared_ptr<DNSPacketHandler> handler) {
    std::lock_guard guard(dnsSwitching_);
    if (dnsHandler_.load()) return fail("dns filtering already enabled");
    dnsHandler_.store(std::move(handler));
    return {};
}

Result<> Device::DisableDNSFilter() {
    std::lock_guard guard(dnsSwitching_);
    // The slot is emptied before the handler is closed, so batches that start later don't see it;
    // a worker that has loaded it keeps it alive until its batch is done. `Close` runs under the
    // lock and must not switch the filter itself, or it would block for good.
    const auto handler = dnsHandler_.exchange(nullptr);
    if (!handler) return fail("dns filtering already disabled");
    handler->Close();
    return {};
}

void Device::Stop() {
    // The workers end first, so none of them is inside the handler when it is closed. The
    // destructor calls this again after an explicit stop and then finds no handler.
    encrypt_.stop();
    decrypt_.stop();
    static_cast<void>(DisableDNSFilter()); // there may be none
}

} // namespace engine::vpn_engine
