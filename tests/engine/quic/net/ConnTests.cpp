/*
 * Tests the QUIC client over real UDP sockets on the local machine, against a server that runs
 * beside it and, in one test, through a link that loses and reorders packets. Most tests dial,
 * then send a text through `echo`, which opens a stream, writes, ends its side and collects the
 * answer with `readAll`. `OpenStream` keeps a server, a connection and one stream together for
 * tests of deadlines and cancellation. `Stalling` blocks its server until the test lets it go on,
 * so that writes meet a full network.
 */
#include "engine/quic/net/BlockingStream.h"
#include "engine/quic/net/Conn.h"

#include "engine/quic/support/LossyLink.h"
#include "engine/quic/support/QuicServer.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

// The socket is not bound to an address; whoever takes the descriptor owns it.
platform::Descriptor udpSocket() { return platform::Descriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)); }

Result<std::string> readAll(BlockingReceiveStream& stream) {
    std::string all;
    for (;;) {
        std::array<std::uint8_t, 1000> buffer;
        const auto read = stream.Read(buffer);
        // Appended before the error is looked at, since a read may bring the last bytes together
        // with the end.
        all.append(platform::textOf(ByteView(buffer).first(read.count)));
        if (!read.error) continue;
        if (read.error->is(ErrEOF)) return all;
        return fail(*read.error);
    }
}

/// Sends `text` on a stream of its own and returns what comes back.
Result<std::string> echo(std::shared_ptr<Conn> conn, const std::string& text, Duration timeout = 10s) {
    // One time limit for everything: opening the stream takes the context, and the deadline taken
    // from it bounds the writes and reads.
    const auto context = platform::Context().withTimeout(timeout);
    auto stream = OpenStreamSync(context, std::move(conn));
    if (!stream) return fail(stream.error());
    (*stream)->SetDeadline(context.deadline());
    const auto written = (*stream)->Write(platform::bytesOf(text));
    if (written.error) return fail(*written.error);
    // Ends only the sending side, which tells the server that the text is complete; the answer can
    // still be read.
    if (auto closed = (*stream)->Close(); !closed) return fail(closed.error());
    return readAll(**stream);
}

/// A connection to a server of its own, and a stream on it.
struct OpenStream {
    // The members are made in the order written, and that order matters: the dial needs the
    // server's address, and the stream needs the connection. The 10 s run from the start of the
    // dial, not from the first use of the stream.
    explicit OpenStream(std::shared_ptr<peer::QuicService> service) : server(std::move(service)) {}
    const platform::Context context = platform::Context().withTimeout(10s);
    QuicServer server;
    std::shared_ptr<Conn> conn = Dial(context, udpSocket(), server.address(), clientTlsSettings()).value();
    std::unique_ptr<BlockingStream> stream = OpenStreamSync(context, conn).value();
};

/// Takes nothing in, not even acknowledgements, until it is told to go on.
struct Stalling : peer::QuicService {
    std::string content;
    // The first data resolves `stalled`; `proceed` is resolved by the test, which must do so
    // before it ends, or `received` would never return.
    platform::Promise<> stalled, proceed;
    void received(peer::QuicConnection& connection, peer::StreamID id, std::string_view data, bool fin) override {
        stalled.resolve();
        proceed.wait();
        content += data;
        // The answer comes after all content was stored, so a test that has read "done" may look
        // at `content`.
        if (fin) connection.write(id, "done", true);
    }
};

} // namespace

TEST(ConnTest, TalksToAnIndependentServer) {
    QuicServer server(std::make_shared<Echo>());
    auto conn = Dial(platform::Context().withTimeout(10s), udpSocket(), server.address(), clientTlsSettings());
    ASSERT_TRUE(conn) << conn.error().text();
    EXPECT_EQ(*echo(*conn, "hello"), "hello");
    std::string large;
    // A plain `i * 7` would repeat every 256 bytes; the second term shifts the pattern every 1000,
    // so misplaced blocks are noticed. Byte 1000 is 7001 mod 256 = 89 instead of 88.
    for (int i = 0; i < 300'000; ++i) large += static_cast<char>(i * 7 + i / 1000);
    EXPECT_EQ(*echo(*conn, large), large) << "beyond the windows of both sides, and through key updates";
    (*conn)->CloseWithError(0, "");
    EXPECT_EQ((*conn)->Context().error()->text(), "Application error 0x0 (local)");
    // A stream opened after the close fails with the error that closed the connection.
    EXPECT_EQ(echo(*conn, "late").error().text(), "Application error 0x0 (local)");
}

TEST(ConnTest, FollowsARetry) {
    QuicServer server(std::make_shared<Echo>(), {.retry = true});
    auto conn = Dial(platform::Context().withTimeout(10s), udpSocket(), server.address(), clientTlsSettings());
    ASSERT_TRUE(conn) << conn.error().text();
    EXPECT_EQ(*echo(*conn, "hello"), "hello");
}

TEST(ConnTest, AgreesOnAVersion) {
    QuicServer server(std::make_shared<Echo>()); // speaks version 1 only
    auto dial = [&](std::vector<Version> versions) {
        return Dial(platform::Context().withTimeout(10s), udpSocket(), server.address(), clientTlsSettings(),
                    {.Versions = std::move(versions)});
    };
    // The client starts with its first choice, which this server does not know, and has to settle
    // for the second.
    auto conn = dial({Version::V2, Version::V1});
    ASSERT_TRUE(conn) << conn.error().text();
    EXPECT_EQ(*echo(*conn, "hello"), "hello");
    EXPECT_TRUE(dial({Version::V2}).error().as<VersionNegotiationError>());
    // One unknown version spoils the whole list, even though the server would have accepted the
    // other.
    EXPECT_EQ(dial({Version::V1, Version(0x12345678)}).error().text(), "invalid QUIC version: 0x12345678");
}

TEST(ConnTest, GetsThroughABadNetwork) {
    QuicServer server(std::make_shared<Echo>());
    LossyLink link(server.address(), {.loss = 0.1, .repetition = 0.05, .reordering = 0.1});
    for (int i = 0; i < 10; ++i) {
        // By its default a dial gives up after 5 s of bad luck: one in some thousand here.
        auto conn = Dial(platform::Context().withTimeout(60s), udpSocket(), link.address(), clientTlsSettings(),
                         {.HandshakeIdleTimeout = 30s});
        ASSERT_TRUE(conn) << conn.error().text();
        // Each round has a letter of its own, so an answer from another connection would not
        // match.
        const std::string text(5000, static_cast<char>('a' + i));
        auto answer = echo(*conn, text, 30s);
        ASSERT_TRUE(answer) << answer.error().text();
        EXPECT_EQ(*answer, text);
    }
    // Makes sure that the link did lose packets; otherwise the test would show nothing.
    EXPECT_GT(link.dropped(), 10);
}

TEST(ConnTest, StreamsWaitUntilTheirDeadline) {
    const OpenStream open(std::make_shared<Echo>());
    // Names for the members of `open` in their order; `later` is its context, used here for its
    // clock and its sleep.
    const auto& [later, server, conn, stream] = open;
    std::array<std::uint8_t, 10> buffer;
    auto afterAMoment = [](std::function<void()> action) {
        return platform::Task<>("meanwhile", [action = std::move(action)](const platform::Context& context) {
            context.sleep(20ms);
            action();
        });
    };
    {
        // The read below has no deadline when it starts, so it must notice one that is set from
        // another thread.
        const auto hurry = afterAMoment([&] { stream->SetReadDeadline(later.clock().now()); });
        EXPECT_TRUE(stream->Read(buffer).error->is(ErrStreamDeadline)) << "set while it waited";
    }
    EXPECT_EQ(stream->Write(Bytes(5, 1)).count, 5u) << "fits into a packet";
    // Gives the echo time to arrive. The next read refuses although data is there, and the one
    // after the deadline is lifted gets all 5 bytes, so the refusal lost nothing.
    later.sleep(20ms);
    EXPECT_TRUE(stream->Read(buffer).error->is(ErrStreamDeadline)) << "whatever has arrived";
    stream->SetDeadline(noTime);
    EXPECT_EQ(stream->Read(buffer).count, 5u);
    const platform::Context writing = stream->Context();
    // Runs inside `CancelWrite`, on the same thread. It uses the stream again, so the stream must
    // not hold a lock while it tells others of its end.
    const std::stop_callback callsBack(writing.token(), [&] { EXPECT_FALSE(stream->Write(Bytes(1)).count); });
    EXPECT_FALSE(writing.done());
    stream->CancelWrite(7);
    EXPECT_EQ(writing.error()->text(), "stream 0 canceled by local with error code 7");
    stream->SetWriteDeadline(later.clock().now());
    // The deadline has passed as well, but the cancellation is the error that is told.
    EXPECT_EQ(stream->Write(Bytes(1)).error->text(), "stream 0 canceled by local with error code 7");

    EXPECT_TRUE(AcceptUniStream(later.withTimeout(20ms), conn).error().is(platform::ErrDeadlineExceeded));
    // Closes the connection while the read below waits, with nothing left to arrive.
    const auto closer = afterAMoment([&] { conn->CloseWithError(1, ""); });
    EXPECT_EQ(stream->Read(buffer).error->as<ApplicationError>()->ErrorCode, 1u);
    EXPECT_TRUE(AcceptUniStream(later, conn).error().is(ErrClosed));
}

TEST(ConnTest, AWriteThatRunsOutOfTimeTellsWhatArrives) {
    const auto service = std::make_shared<Stalling>();
    const OpenStream open(service);
    const auto& [context, server, conn, stream] = open;
    std::string expected(1000, 'a');
    EXPECT_EQ(stream->Write(platform::bytesOf(expected)).count, expected.size());
    // From here on the server is stuck in `received` and takes in nothing more.
    ASSERT_TRUE(service->stalled.wait(context));
    // The network takes in less each time; how much in all depends on the machine.
    std::size_t written = 1;
    for (char letter = 'b'; written > 0 && letter <= 'z'; ++letter) {
        const std::string text(300'000, letter);
        stream->SetWriteDeadline(context.clock().after(30ms));
        const auto progress = stream->Write(platform::bytesOf(text));
        ASSERT_TRUE(progress.error && progress.error->is(ErrStreamDeadline));
        written = progress.count;
        // Only the part that the write claims to have taken counts. The server's content is
        // compared with the sum of these parts, so a count that is too high or too low fails the
        // test.
        expected += text.substr(0, written);
    }
    EXPECT_EQ(written, 0u) << "nothing more fits into the network";
    // The server has to go on before the deadline is lifted, or the next write could wait forever
    // for room.
    service->proceed.resolve();
    stream->SetWriteDeadline(noTime);
    EXPECT_EQ(stream->Write(platform::bytesOf("end")).count, 3u);
    ASSERT_TRUE(stream->Close());
    EXPECT_EQ(*readAll(*stream), "done");
    EXPECT_EQ(service->content, expected + "end");
}

TEST(ConnTest, WhoeverHearsThatAStreamHasEndedMayUseIt) {
    const auto service = std::make_shared<Stalling>();
    const OpenStream open(service);
    const auto& [context, server, conn, stream] = open;
    const platform::Context writing = stream->Context();
    // Called when the connection closes, while another thread is still in `Write`; writing here
    // must return an error and not block.
    const std::stop_callback callsBack(writing.token(), [&] { EXPECT_TRUE(stream->Write(Bytes(1)).error); });
    const platform::Task<> closer("closer", [&](const platform::Context&) {
        // Waits until the server is stuck, so that the close meets a write that is under way:
        // 5,000,000 bytes are more than fit without a reader.
        EXPECT_TRUE(service->stalled.wait(context));
        conn->CloseWithError(1, "");
    });
    EXPECT_EQ(stream->Write(Bytes(5'000'000)).error->as<ApplicationError>()->ErrorCode, 1u);
    service->proceed.resolve();
}

TEST(ConnTest, HearsNobodyButTheServer) {
    QuicServer server(std::make_shared<Echo>());
    auto conn = Dial(platform::Context().withTimeout(10s), udpSocket(), server.address(), clientTlsSettings());
    ASSERT_TRUE(conn);
    // The socket is not tied to one address, so only its port is taken and joined with the
    // loopback address.
    const auto local = *platform::SocketAddress::from("127.0.0.1", (*conn)->LocalAddr().port());
    const platform::Descriptor stranger = udpSocket();
    auto received = [&] { return (*conn)->Stats().BytesReceived; };
    const std::uint64_t before = received();
    const Bytes datagram(1200, 0xc0);
    for (int i = 0; i < 10; ++i)
        ::sendto(stranger.get(), datagram.data(), datagram.size(), 0, local.data(), local.size());
    EXPECT_EQ(*echo(*conn, "hello"), "hello");
    // The strangers sent 10 * 1200 = 12,000 bytes, while the echo needs far fewer; staying below
    // that sum shows that their datagrams were not counted.
    EXPECT_LT(received(), before + 10 * datagram.size());
    (*conn)->CloseWithError(0, "");
    ::sendto(stranger.get(), datagram.data(), datagram.size(), 0, local.data(), local.size());
    // `poll` returns 0 when the 20 ms pass without anything to read.
    pollfd answer{stranger.get(), POLLIN, 0};
    EXPECT_EQ(::poll(&answer, 1, 20), 0) << "not even a goodbye";
}

TEST(ConnTest, DialsEndWithTheirContext) {
    // Bound but never read: packets sent there vanish without an answer, so only the context can
    // end the dial.
    const platform::Descriptor silent = udpSocket();
    // Port 0 lets the system choose; `getsockname` then tells which one it was.
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    ASSERT_EQ(::bind(silent.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ::getsockname(silent.get(), reinterpret_cast<sockaddr*>(&address), &length);
    auto late = Dial(platform::Context().withTimeout(50ms), udpSocket(), address, clientTlsSettings());
    EXPECT_TRUE(late.error().is(platform::ErrDeadlineExceeded));

    const platform::Context cancelled;
    platform::Task<> canceller("cancel", [&](const platform::Context& context) {
        context.sleep(20ms);
        cancelled.cancel(platform::Error("not needed"));
    });
    EXPECT_EQ(Dial(cancelled, udpSocket(), address, clientTlsSettings()).error().text(), "not needed");
}

TEST(ConnTest, LeavesNothingBehind) {
    QuicServer server(std::make_shared<Echo>());
    auto count = [](const char* folder) {
        // Every entry is one thread or one open descriptor. Reading the folder opens a descriptor
        // too, but it does so in each count, so comparisons still hold.
        return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
    };
    auto dial = [&](bool cancel) {
        // 2 ms may end a dial at any stage of the handshake, or not at all; that is why the loop
        // below accepts both outcomes for odd numbers.
        const auto context = platform::Context().withTimeout(cancel ? 2ms : 10s);
        return Dial(context, udpSocket(), server.address(), clientTlsSettings());
    };
    const char *const threads = "/proc/self/task", *const descriptors = "/proc/self/fd";
    // Late packets are still answered for a moment after the end.
    auto comesBackTo = [&](auto level, const char* folder) {
        const auto end = std::chrono::steady_clock::now() + 10s;
        while (count(folder) > level && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(10ms);
        return count(folder) <= level;
    };
    const auto threadsBefore = count(threads);
    dial(false)->reset(); // makes what the process keeps
    ASSERT_TRUE(comesBackTo(threadsBefore, threads));
    // Counted after the first connection has come and gone, so what the process keeps from it is
    // not taken for a leak.
    const auto descriptorsBefore = count(descriptors);
    for (int i = 0; i < 200; ++i) {
        auto conn = dial(i % 2);
        EXPECT_TRUE(conn || i % 2) << conn.error().text();
    }
    // Still held after its close: the threads have to end regardless, while the descriptors are
    // checked only once the object is gone.
    auto ended = dial(false);
    (*ended)->CloseWithError(0, "");
    EXPECT_TRUE(comesBackTo(threadsBefore, threads)) << "whoever still holds a connection that has ended";
    ended->reset();
    EXPECT_TRUE(comesBackTo(descriptorsBefore, descriptors));
}
