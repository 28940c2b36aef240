#include "engine/quic/net/Conn.h"

#include "engine/quic/support/QuicServer.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

platform::Descriptor udpSocket() { return platform::Descriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)); }

/// Sends `text` on a stream of its own and returns what comes back.
Result<std::string> echo(const Conn& conn, const std::string& text, Duration timeout = 10s) {
    StreamPointer stream;
    std::string answer;
    std::optional<platform::Error> end;
    conn.with([&](Connection& connection) {
        connection.Streams().OpenStreamSync([&](Result<StreamPointer> opened) {
            if (!opened) return void(end = opened.error());
            stream = *opened;
            (void)stream->send->Write(platform::bytesOf(text));
            (void)stream->send->Close();
        });
    });
    const auto context = platform::Context().withTimeout(timeout);
    const bool ended = conn.wait(context, [&] {
        while (stream && !end) {
            std::array<std::uint8_t, 1000> buffer;
            auto read = stream->receive->Read(buffer);
            answer.append(platform::textOf(ByteView(buffer).first(read.count)));
            end = read.error;
            if (read.count == 0) break;
        }
        return end.has_value();
    });
    if (!ended) return fail(platform::ErrDeadlineExceeded);
    if (!end->is(ErrEOF)) return fail(*end);
    return answer;
}

} // namespace

TEST(ConnTest, TalksToAnIndependentServer) {
    QuicServer server(std::make_shared<Echo>());
    auto conn = Dial(platform::Context().withTimeout(10s), udpSocket(), server.address(), clientTlsSettings());
    ASSERT_TRUE(conn) << conn.error().text();
    EXPECT_EQ(*echo(**conn, "hello"), "hello");
    std::string large;
    for (int i = 0; i < 300'000; ++i) large += static_cast<char>(i * 7 + i / 1000);
    EXPECT_EQ(*echo(**conn, large), large);
    (*conn)->CloseWithError(0, "");
    EXPECT_EQ((*conn)->Context().error()->text(), "Application error 0x0 (local)");
}
