/*
 * Tests the blocking send and receive of datagrams without threads or sockets. `WaitingLink` tries
 * an action again and again and calls `turn` between the tries, so each test decides what happens
 * while a call waits: packets leave, a datagram arrives or the connection closes.
 */
#include "engine/quic/conn/Link.h"
#include "engine/quic/net/BlockingStream.h"

using namespace engine::quic;

namespace {

/// A connection that has its turns while somebody waits for it.
class WaitingLink final : public SharedConnection {
public:
    WaitingLink() {
        // Both sides must allow datagrams before they connect.
        link.config.EnableDatagrams = true;
        link.server.adjustParameters = [](TransportParameters& p) { p.MaxDatagramFrameSize = 65535; };
        link.connect();
    }
    mutable Link link;
    std::function<void()> turn = [] {};

    void with(const std::function<void(StreamConnection&)>& body) const override { body(*link.client); }
    bool attempt(const platform::Context& context,
                 const std::function<bool(StreamConnection&)>& action) const override {
        // The action is tried before the context is looked at, so even a cancelled call gets what
        // is already there. A `turn` that changes nothing would loop forever under a context that
        // never ends.
        for (; !action(*link.client); turn())
            if (context.done()) return false;
        return true;
    }
    void setApplication(std::weak_ptr<Application>) override {}
    void CloseWithError(ApplicationErrorCode code, const std::string& reason) override {
        link.client->CloseWithError(code, reason);
    }
    const platform::Context& Context() const override { return context_; }
    platform::SocketAddress LocalAddr() const override { return *platform::SocketAddress::from("192.0.2.1", 1); }
    platform::SocketAddress RemoteAddr() const override { return *platform::SocketAddress::from("192.0.2.2", 1); }

private:
    const platform::Context context_;
};

} // namespace

TEST(BlockingDatagramTest, WaitsForRoomAndForArrivals) {
    WaitingLink conn;
    std::size_t arrived = 0;
    conn.turn = [&] { arrived += conn.link.exchange().size(); };
    // 32 datagrams are taken without waiting; the next has to wait for a turn.
    for (int i = 0; i < 32; ++i) ASSERT_TRUE(SendDatagram(conn, Bytes(10)));
    EXPECT_EQ(arrived, 0u);
    ASSERT_TRUE(SendDatagram(conn, Bytes(10)));
    EXPECT_GT(arrived, 0u) << "the last one waited for the others to leave";

    const platform::Context cancelled, patient;
    cancelled.cancel();
    auto arrives = [&](std::uint8_t content) {
        conn.link.toClient(conn.link.server.packet(EncryptionLevel::OneRTT, {DatagramFrame{true, {content}}}));
    };
    conn.turn = [&] { arrives(1); };
    EXPECT_EQ(*ReceiveDatagram(patient, conn), Bytes{1});
    arrives(2);
    EXPECT_EQ(*ReceiveDatagram(cancelled, conn), Bytes{2});
    EXPECT_TRUE(ReceiveDatagram(cancelled, conn).error().is(platform::ErrCanceled));

    arrives(3);
    conn.turn = [&] { conn.CloseWithError(7, ""); };
    // Sends until the queue is full; the turn then closes the connection and the waiting send
    // fails. The datagram that came before the close is still delivered, and only then its error.
    for (bool full = false; !full;) full = !SendDatagram(conn, Bytes(10));
    EXPECT_EQ(*ReceiveDatagram(patient, conn), Bytes{3});
    EXPECT_EQ(ReceiveDatagram(patient, conn).error().as<ApplicationError>()->ErrorCode, 7u);
}
