/*
 * Dials the UDP sockets to the server and swaps them while others are sending or receiving.
 * Replacing one takes two steps: `redial` makes a connected socket without changing the object,
 * and `use` publishes it. A caller with several connections can thus dial them all before it
 * commits to any. `dial` runs the same two steps for a new object.
 */
#include "engine/vpn-engine/ConnClient.h"

#include "engine/log/Logger.h"
#include "engine/vpn-engine/utils/SetupTUN.h"
#include "platform/Dial.h"

namespace engine::vpn_engine {

using platform::fail;
using platform::Result;

Result<std::string> peerText(const std::string& address, std::uint32_t port) {
    // The port comes in 32 bits, so 0 and values such as 70000 have to be refused before they
    // become text.
    if (port == 0 || port > 65535) return fail("invalid port");
    return address + ":" + std::to_string(port);
}

Result<std::unique_ptr<ConnClient>> ConnClient::dial(const std::string& address, std::uint32_t port,
                                                     SocketCallback callback) {
    auto peer = peerText(address, port);
    if (!peer) return fail(peer.error());
    std::unique_ptr<ConnClient> connection(new ConnClient(*peer, std::move(callback)));
    auto dialled = connection->redial({});
    if (!dialled) return fail(dialled.error());
    connection->use(std::move(*dialled));
    return connection;
}

Result<ConnClient::Redialled> ConnClient::redial(const std::optional<std::string>& peer) const {
    const std::string& target = peer.value_or(peerAddr_);
    log::Debug("Dialing to UDP {}...", target);
    auto address = platform::SocketAddress::parse(target);
    if (!address) return fail("dial", address.error());
    if (address->family() != AF_INET) return fail("dial: " + target + " is no IPv4 address");
    // The hook runs on the descriptor before the dial succeeds. A first dial goes on even if the
    // hook fails, as `socket_` is still empty; a later one fails, so that the caller can keep the
    // old socket.
    auto socket = platform::dialUdp(*address, {.control = [this](int descriptor) -> Result<> {
        const bool isKeptOut = utils::TuneConnFD(descriptor, callback_);
        // Where this one could lead back into the tunnel, the old one does no worse.
        return isKeptOut || !socket_.load() ? Result<>() : fail("no way around the tunnel");
    }});
    if (!socket) return fail("dial", socket.error());
    return Redialled{target, std::make_shared<const platform::Descriptor>(std::move(*socket))};
}

void ConnClient::use(Redialled dialled) {
    // `peerAddr_` is a plain string that `redial` reads, so the caller must not let the two
    // overlap. The socket may be swapped at any time: whoever has loaded the old one holds it
    // open.
    peerAddr_ = std::move(dialled.peer);
    socket_.store(std::move(dialled.socket));
}

} // namespace engine::vpn_engine
