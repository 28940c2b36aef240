/*
 * Exercises dialling, sending, receiving and address parsing against real loopback sockets, and
 * the wait for background work. The TCP tests share one pattern: a listener is bound to a port of
 * the kernel's choice, dialled, and its side of the connection is accepted by hand. Calls that may
 * block take a Context, whose end has to end them with an error that tells cancelling from a
 * deadline.
 */
#include "platform/Background.h"
#include "platform/Dial.h"
#include "platform/Task.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

// Port 0 lets the kernel pick a free port. getsockname then overwrites `local` with the port
// chosen, so the result can be dialled.
sockaddr_in boundTo(const Descriptor& socket, const char* address) {
    sockaddr_in local{};
    local.sin_family = AF_INET;
    local.sin_addr = *parseIPv4(address);
    socklen_t length = sizeof local;
    ::bind(socket.get(), reinterpret_cast<sockaddr*>(&local), length);
    ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&local), &length);
    return local;
}

} // namespace

TEST(DialTest, ConnectsFromTheGivenAddressAndTellsWhyNot) {
    Descriptor listener(::socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = boundTo(listener, "127.0.0.1");
    // The socket is bound but does not listen yet, so the kernel refuses the connection at once.
    EXPECT_EQ(dialTcp(address, {}, Context()).error().code(), ECONNREFUSED);

    ::listen(listener.get(), 1);
    DialOptions options;
    options.source = *parseIPv4("127.0.0.9");
    int seen = -1;
    options.control = [&](int descriptor) -> Result<> {
        seen = descriptor;
        return {};
    };
    auto socket = dialTcp(address, options, Context().withTimeout(5s));
    ASSERT_TRUE(socket) << socket.error().text();
    EXPECT_EQ(socket->get(), seen);
    sockaddr_in peer{};
    socklen_t length = sizeof peer;
    Descriptor accepted(::accept(listener.get(), reinterpret_cast<sockaddr*>(&peer), &length));
    EXPECT_EQ(textOf(peer.sin_addr), "127.0.0.9");

    // The callback's own error must come back from the dial with its identity intact, not just
    // with the same text.
    const Error refused("refused");
    options.control = [&](int) -> Result<> { return fail(refused); };
    EXPECT_TRUE(dialTcp(address, options, Context()).error().is(refused));
}

TEST(DialTest, EndsWithItsContext) {
    // A listener whose queue is full answers nobody.
    Descriptor listener(::socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = boundTo(listener, "127.0.0.1");
    ::listen(listener.get(), 0);
    std::vector<Descriptor> waiting;
    // How many connections a backlog of 0 admits is up to the kernel. The loop therefore dials
    // until one gets no answer within 50 ms, and stops at 8 in any case.
    while (waiting.size() < 8) {
        auto socket = dialTcp(address, {}, Context().withTimeout(50ms));
        if (!socket) break;
        waiting.push_back(std::move(*socket));
    }
    // This context has no deadline, so only the cancel from the other thread can end the dial that
    // blocks below.
    Context context;
    Task<> canceller("cancel", [&](const Context& task) {
        task.sleep(50ms);
        context.cancel();
    });
    EXPECT_TRUE(dialTcp(address, {}, context).error().is(ErrCanceled));
    EXPECT_TRUE(dialTcp(address, {}, Context().withTimeout(20ms)).error().is(ErrDeadlineExceeded));
}

TEST(DialTest, SendsAndReceivesUntilTheContextEnds) {
    Descriptor listener(::socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = boundTo(listener, "127.0.0.1");
    ::listen(listener.get(), 1);
    auto socket = dialTcp(address, {}, Context());
    ASSERT_TRUE(socket);
    // On Linux an accepted socket starts out blocking whatever its listener is, hence the flag. A
    // read that blocks in the kernel would not notice the end of a context.
    Descriptor accepted(::accept4(listener.get(), nullptr, nullptr, SOCK_NONBLOCK));

    // More than the sockets hold, so the sender has to wait.
    const Bytes sent(20'000'000, 7);
    // Sending needs a thread of its own: it can't finish before the loop below has drained the
    // connection.
    Task<bool> sender("send", [&](const Context& task) { return send(*socket, sent, task).has_value(); });
    Bytes buffer(1 << 16);
    std::size_t received = 0;
    while (received < sent.size()) {
        auto count = receive(accepted, buffer, Context().withTimeout(10s));
        ASSERT_TRUE(count) << count.error().text();
        // A stream arrives in pieces of at most 65536 bytes here, so the 20,000,000 bytes take 306
        // calls or more.
        received += *count;
    }
    EXPECT_TRUE(*sender.wait());
    EXPECT_TRUE(receive(accepted, buffer, Context().withTimeout(10ms)).error().is(ErrDeadlineExceeded));
    // What is there does not count any more.
    ASSERT_TRUE(send(*socket, buffer, Context()));
    // The deadline has passed before the call, so it wins although data is waiting.
    EXPECT_TRUE(receive(accepted, buffer, Context().withTimeout(0s)).error().is(ErrDeadlineExceeded));
    // Closing this end lets the other read the bytes left over and then 0, the end of the stream,
    // which ends the loop.
    socket->reset();
    while (*receive(accepted, buffer, Context()) > 0) {
    }
}

TEST(DialTest, ReadsAddressesOfBothFamilies) {
    for (const char* text : {"192.0.2.1:53", "[::1]:53", "[fe80::1%1]:65535", "[fe80::1%nowhere]:0"})
        EXPECT_TRUE(SocketAddress::parse(text)) << text;
    for (const char* text : {"", ":53", "192.0.2.1", "192.0.2.1:", "192.0.2.1:65536", "192.0.2.1:+1", "[192.0.2.1]:53",
                             "::1:53", "[::1]", "localhost:53", "192.0.2.1%1:53"})
        EXPECT_FALSE(SocketAddress::parse(text)) << text;
    // The scope id is copied before the temporary address goes at the end of the return statement.
    auto zone = [](const char* literal) {
        return reinterpret_cast<const sockaddr_in6*>(SocketAddress::from(literal, 53)->data())->sin6_scope_id;
    };
    EXPECT_EQ(zone("fe80::1%lo"), 1u);
    // A zone may be a number, even with a sign, though a port may not be "+1". A name that no
    // interface has gives 0 instead of an error.
    EXPECT_EQ(zone("fe80::1%+7"), 7u);
    EXPECT_EQ(zone("fe80::1%nowhere"), 0u);
    EXPECT_EQ(dialUdp(*SocketAddress::parse("[::1]:53"), {}).has_value(), true);
}

TEST(DialTest, ResolvesLiteralsNamesAndNothingElse) {
    auto address = resolve("192.0.2.1:53", Context());
    ASSERT_TRUE(address);
    EXPECT_EQ(textOf(address->sin_addr), "192.0.2.1");
    EXPECT_EQ(ntohs(address->sin_port), 53);
    EXPECT_EQ(textOf(resolve("localhost:1", Context())->sin_addr), "127.0.0.1");
    for (const char* text : {"192.0.2.1", "192.0.2.1:", "192.0.2.1:65536", "192.0.2.1:1x"})
        EXPECT_FALSE(resolve(text, Context())) << text;
}

TEST(BackgroundTest, IsWaitedFor) {
    std::atomic<int> finished = 0;
    // Holds back all three pieces of work, so that waiting for 0 seconds must report them
    // unfinished. They use `go` and `finished` by reference, so they have to end before this test
    // does.
    Promise<> go;
    for (int i = 0; i < 3; ++i)
        runInBackground("work", AtExit::wait, [&](const Context& context) {
            go.wait(context);
            ++finished;
        });
    EXPECT_FALSE(waitForBackgroundWork(0s));
    go.resolve();
    EXPECT_TRUE(waitForBackgroundWork(5s));
    EXPECT_EQ(finished, 3);
}
