/*
 * Holds the client's running device behind a mutex and passes requests on to it. A tunnel handle
 * comes first, from a ready descriptor or from the host's callback. Start then builds a device
 * from that handle, the session's routing and its key. Updates go through withDevice, and Announce
 * writes a ping by hand for the device to send.
 */
#include "engine/vpn-client/DeviceManager.h"

#include "engine/log/Logger.h"
#include "engine/vpn-engine/DNSFilter.h"
#include "platform/Dial.h"
#include "platform/packets/IpPacket.h"

#include <cstring>

namespace engine::vpn_client {

using platform::fail;
using vpn_engine::Device;
using vpn_engine::TunHandle;

Result<TunHandle> GetTunnelHandle(const TunnelOptions& options, const TunData& data) {
    // A ready descriptor wins over the callback, which is then not called here.
    if (options.TunFd) return TunHandle{options.tunnelName(), *options.TunFd};
    return NewTunnelHandle(options, data);
}

Result<TunHandle> NewTunnelHandle(const TunnelOptions& options, const TunData& data) {
    const int descriptor = options.TunCreateCallback(data);
    if (descriptor < 0) return fail("failed to create tun");
    return TunHandle{options.tunnelName(), descriptor};
}

Result<> deviceManager::Start(const Options& options, const Session& session, const TunHandle& handle,
                              const SecretBytes& key) {
    auto device = Device::NewDevice({.AddressCIDR = session.TunData.InternalAddress,
                                     .Handle = handle,
                                     .MTU = static_cast<int>(session.TunData.TunMTU)},
                                    {.Callback = options.ServerConnCallback,
                                     .PeerAddr = options.Dynamic.ServerAddress,
                                     .Ports = session.TunData.PeerPorts},
                                    {session.WorkerCount, session.WorkerCount},
                                    {.Algorithm = options.EncryptionAlgorithm, .Secret = key});
    if (!device) return fail("new device", device.error());
    // The device was built without the lock, so a failure above leaves the present device in
    // place.
    std::lock_guard guard(mux_);
    (*device)->Start();
    device_ = std::move(*device);
    log::Info("Successfully started device...");
    return {};
}

void deviceManager::Stop() {
    std::lock_guard guard(mux_);
    if (!device_) return;
    log::Debug("Stopping device...");
    device_.reset();
}

template <class F>
Result<> deviceManager::withDevice(const F& use) {
    // The lock stays held while `use` runs, so Stop can't release the device in the middle of an
    // update. `use` must not call back into this class: the mutex is not recursive.
    std::lock_guard guard(mux_);
    if (!device_) return fail("device is not initialized");
    return use(*device_);
}

Result<> deviceManager::UpdateConn(const std::string& address, const std::vector<std::uint32_t>& ports) {
    return withDevice([&](Device& device) { return device.UpdateConn(address, ports); });
}

Result<> deviceManager::UpdateEncryption(crypto::Algorithm algorithm, const SecretBytes& key) {
    return withDevice([&](Device& device) { return device.UpdateEncryption({.Algorithm = algorithm, .Secret = key}); });
}

Result<> deviceManager::EnableDNSFilter(std::shared_ptr<dns_filter::Filter> filter) {
    return withDevice([&](Device& device) {
        return device.EnableDNSFilter(std::make_shared<vpn_engine::DNSFilter>(std::move(filter), device));
    });
}

Result<> deviceManager::DisableDNSFilter() {
    return withDevice([](Device& device) { return device.DisableDNSFilter(); });
}

void deviceManager::Announce(const TunData& data) {
    const auto addressOf = [](const std::string& cidr) {
        return platform::parseIPv4(cidr.substr(0, cidr.find('/'))).value_or(in_addr{});
    };
    constexpr std::size_t header = 20;
    // 0x45 means IPv4 with a header of five 32-bit words, so 20 bytes; 64 is the TTL and 1 is
    // ICMP. The packet has 20 + 8 = 28 bytes, and both checksum fields start as zero, as the sums
    // need.
    std::array<std::uint8_t, header + 8> ping{0x45, 0, 0, 0, 0, 0, 0, 0, 64, 1};
    platform::put16(&ping[2], ping.size());
    const in_addr ends[] = {addressOf(data.InternalAddress), addressOf(data.PeerAddress)};
    // Source at byte 12, destination at byte 16. They must be in place before the header checksum
    // is computed.
    std::memcpy(&ping[12], ends, sizeof ends);
    platform::writeIPv4Checksum(ping.data());
    ping[header] = 8; // echo request
    platform::writeChecksum(std::span(ping).subspan(header), 2);
    std::lock_guard guard(mux_);
    if (device_) device_->SendOverAll(ping);
}

} // namespace engine::vpn_client
