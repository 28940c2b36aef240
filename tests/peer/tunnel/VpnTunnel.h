#pragma once
// The data plane of the test server: datagrams of all its clients on the one side, a TUN device on the other. Built
// from the same packet readers and writers as the client's, so that benchmarks don't measure the server.

#include "engine/vpn-engine/crypto/Receive.h"
#include "engine/vpn-engine/crypto/Send.h"
#include "platform/Published.h"
#include "platform/Task.h"
#include "platform/packets/Datagrams.h"
#include "platform/packets/Tun.h"

#include <optional>

namespace peer {

class VpnTunnel {
public:
    /// Listens on `ports` free UDP ports of `address`. `tun` is a TUN device, or one end of a socket pair. The
    /// sockets belong to the calling thread's network namespace.
    VpnTunnel(platform::Descriptor tun, const std::string& address, std::size_t ports);
    ~VpnTunnel();

    std::vector<std::uint32_t> ports() const;

    /// Serves the client that has `internalAddress` within the tunnel. Done again, it is a rekey: both keys are
    /// accepted, and the new one is used from the first datagram on that came with it.
    void open(const std::string& internalAddress, engine::crypto::Algorithm, platform::ByteView key);
    void close(const std::string& internalAddress);

    /// So many datagrams of a thousand, each way, are lost, doubled, altered or held back for a while, in turn.
    std::atomic<int> faultsPerThousand = 0;
    // Datagrams: those that opened, and those that were sealed.
    std::atomic<std::size_t> received = 0;
    std::atomic<std::size_t> sent = 0;

private:
    struct Keys;
    struct Whereabouts;
    struct Session;
    using Sessions = std::vector<Session>;
    class Spoiler;

    void carryIn(const platform::Context&);
    void carryOut(const platform::Context&);
    static const Session* sessionFor(platform::ByteView packet, const Sessions&);
    std::span<std::uint8_t> openFor(const Sessions&, std::size_t port, const sockaddr_in& source,
                                    std::span<std::uint8_t> datagram);
    void forgetPreviousKey(const std::shared_ptr<const Keys>&);

    platform::Tun tun_;
    std::vector<platform::Descriptor> sockets_;
    std::mutex changing_;
    platform::Published<const Sessions> sessions_;
    platform::Task<> in_, out_;
};

} // namespace peer
