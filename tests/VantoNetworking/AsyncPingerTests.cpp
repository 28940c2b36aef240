/*
 * Checks the pinger at three levels. AsyncPingerTest sends real ICMP between the rig's hosts and
 * reads the results through summary(). The thread handler test looks at which thread runs the
 * borrowed work. The dispatcher tests need no network: their handlers never run a ping, so places
 * are taken and freed exactly when the test says so.
 */
#include "Released.h"
#include "VantoNetworking/AsyncPingerDispatcher.h"
#include "platform/Channel.h"
#include "rig/Tunnel.h"

#include <gtest/gtest.h>

namespace kestovane::VantoNetworking {

namespace {

using namespace std::chrono_literals;
using platform::Bytes;
using platform::Context;

/// "0 1:responseTimeout": the sequence numbers with their errors.
std::string summary(const platform::Result<PingResult>& result) {
    // Tells a ping that failed as a whole from one whose single responses carry errors. No
    // responses at all give an empty text.
    if (!result) return result.error().text();
    std::string text;
    for (const PingResponse& response : result->responses)
        text += (text.empty() ? "" : " ") + std::to_string(response.sequenceIndex) +
                (response.error ? ":" + response.error->text() : "");
    return text;
}

struct AsyncPingerTest : testing::Test {
    void SetUp() override { RIG_OR_SKIP(); }

    // Runs the ping through `host`, so that it uses that host's interfaces, such as its tun0.
    platform::Result<PingResult> ping(const Config& config, const Context& context = Context()) {
        return host
            .run([&] {
                std::optional<platform::Result<PingResult>> result;
                result.emplace(pingers.ping(config, context));
                return result;
            })
            .value();
    }
    const rig::Host host, far;
    // Declared after the hosts, so it is destroyed before them.
    AsyncPingerDispatcher pingers{8, [] { return std::make_shared<LazyAsyncPingerThreadHandler>(); }};
};

TEST_F(AsyncPingerTest, CountsAndTimesAnswers) {
    auto result = ping({.destination = Destination::withIPv4Address("127.0.0.1"),
                        .timeoutInterval = 5,
                        .pingInterval = 0.01,
                        .targetCount = 3,
                        .socketBindToInterface = "lo",
                        .timeToLive = 9,
                        .payloadSize = 1000,
                        .dontFragment = true});
    // Asserted, because responses[0] below needs at least one response.
    ASSERT_EQ(summary(result), "0 1 2");
    EXPECT_EQ(result->packetLoss(), 0);
    // 1000 bytes of payload, 8 of ICMP header and 20 of IPv4 header.
    EXPECT_EQ(result->responses[0].byteCount, 1028);
    EXPECT_EQ(result->responses[0].ipHeader->protocol, IPPROTO_ICMP);
    EXPECT_LE(result->roundtrip->minimum, result->roundtrip->average);
    EXPECT_LE(result->roundtrip->average, result->roundtrip->maximum);
}

TEST_F(AsyncPingerTest, FailuresArePartOfTheResult) {
    struct {
        Config config;
        std::string expected;
    } cases[] = {
        {{.targetCount = 0}, ""},
        {{.targetCount = 2, .payloadSize = 17}, "0:unexpectedPayloadLength 0:unexpectedPayloadLength"},
        {{.targetCount = 1, .timeToLive = 1000}, "0:socketOptionsSetError(err: 22)"},
        {{.destination = Destination::withIPv4Address("198.51.100.1"), .targetCount = 2},
         "0:requestError(Network is unreachable) 0:requestError(Network is unreachable)"},
    };
    for (const auto& [config, expected] : cases) {
        auto result = ping(config);
        EXPECT_EQ(summary(result), expected);
        // A ping that could not be sent does not count as lost.
        EXPECT_FALSE(result->packetLoss());
    }
}

TEST_F(AsyncPingerTest, ALateAnswerIsIgnored) {
    // Declared before the tunnel, whose function uses it until the tunnel is gone.
    std::vector<Bytes> held;
    rig::Tunnel tunnel(host, "10.8.0.1/24", far, "10.8.0.2/24", rig::Tunnel::passAll, [&](Bytes packet) {
        held.push_back(std::move(packet));
        // The first packet is held back and leaves together with the second. By then ping 0 has
        // run into its 1 second, so its answer comes too late and must be taken neither for itself
        // nor for ping 1.
        return held.size() == 2 ? held : std::vector<Bytes>();
    });
    auto result = ping({.destination = Destination::withIPv4Address("10.8.0.2"),
                        .timeoutInterval = 1,
                        .targetCount = 2,
                        .socketBindToInterface = "tun0"});
    EXPECT_EQ(summary(result), "0:responseTimeout 1");
    // One of two is lost, since the late answer does not make up for the timeout.
    EXPECT_EQ(result->packetLoss(), 0.5);
}

/// Releases itself and its pinger's last outside reference, from the pinger's own call.
TEST_F(AsyncPingerTest, IsReleasedFromItsOwnCall) {
    struct Releasing : AsyncPingerDelegate {
        // The pinger goes on working after this call, although the last outside reference to it is
        // gone. Returning true allows the next ping, so the "canceled" expected below comes from
        // the release and not from a refusal.
        bool asyncPingerShouldSendNextPing(AsyncPinger&, const State&) override {
            pinger.reset();
            return true;
        }
        std::shared_ptr<AsyncPinger> pinger;
    };
    auto delegate = std::make_shared<Releasing>();
    auto threadHandler = std::make_shared<LazyAsyncPingerThreadHandler>();
    AsyncPinger::Result result;
    delegate->pinger =
        std::make_shared<AsyncPinger>(Config{.targetCount = 1, .delegate = delegate}, result, threadHandler);
    delegate->pinger->start();
    EXPECT_EQ(summary(result.wait()), "canceled");
    // The pinger holds the handler too, so the test's reference is the last one only when the
    // pinger is really gone.
    waitUntilReleased(threadHandler);
}

TEST(AsyncPingerThreadHandlers, LendTheirThread) {
    // Lends through the given member function and returns the label of the thread that ran the
    // work, or "none" after 10 seconds. The promise is captured by copy, so work that runs late
    // does not touch a variable that has gone.
    auto labelOn = [](AsyncPingerThreadHandlerProtocol& handler, auto lend) {
        platform::Promise<std::string> label;
        (handler.*lend)([label](platform::Queue&) { label.resolve(platform::Queue::currentLabel()); });
        return label.wait(Context().withTimeout(10s)).value_or("none");
    };
    constexpr auto execute = &AsyncPingerThreadHandlerProtocol::execute;
    constexpr auto ifExists = &AsyncPingerThreadHandlerProtocol::withThreadIfExists;

    LazyAsyncPingerThreadHandler lazy;
    // Must not create the thread: the work is dropped while there is none. execute() below creates
    // it, and after that the same call finds it.
    lazy.withThreadIfExists([](auto&) { ADD_FAILURE() << "there is no thread yet"; });
    EXPECT_EQ(labelOn(lazy, execute), "LazyAsyncPingerThreadHandler-AsyncExecutableThread");
    EXPECT_EQ(labelOn(lazy, ifExists), "LazyAsyncPingerThreadHandler-AsyncExecutableThread");

    SingleAsyncPingerThreadHandler single(std::make_shared<AsyncExecutableThread>("shared"));
    // A shared thread is not this handler's to end, so it still runs work afterwards.
    single.killThread();
    EXPECT_EQ(labelOn(single, ifExists), "shared-AsyncExecutableThread");
}

/// Only notes which pingers start.
struct NotingThreadHandler : AsyncPingerThreadHandlerProtocol {
    NotingThreadHandler(int number, platform::Channel<int>& started) : number(number), started(started) {}
    // Drops the work, so a started series never finishes by itself and keeps its place until it is
    // cancelled.
    void execute(std::function<void(RunLoop&)>) override { started.tryPut(number); }
    void withThreadIfExists(std::function<void(RunLoop&)>) override {}
    void killThread() override {}
    const int number;
    platform::Channel<int>& started;
};

TEST(AsyncPingerDispatcher, RunsSoManyAtOnceInTheirOrder) {
    platform::Channel<int> started(10);
    std::atomic<int> made = 0;
    // Two places. The number a handler gets is the order in which its request came.
    AsyncPingerDispatcher dispatcher(2, [&] { return std::make_shared<NotingThreadHandler>(made++, started); });
    // Declared after the dispatcher, so the tasks that use it are destroyed first.
    std::vector<platform::Task<>> requests;
    auto request = [&](std::optional<double> deadline = {}) {
        // Noted before the task starts; the loop below then waits until the request has its
        // handler. Without that, tasks could overtake each other and the numbers would mean
        // nothing.
        const int number = made;
        requests.emplace_back("ping", [&, deadline](const Context& context) {
            EXPECT_EQ(summary(dispatcher.ping({}, context, deadline)), "canceled");
        });
        while (made == number) std::this_thread::yield();
    };
    request();
    request();
    EXPECT_EQ(started.take(), 0);
    EXPECT_EQ(started.take(), 1);
    request(0.01); // gives up by itself
    // Request 2 ends while it is still queued, without having started.
    requests[2].wait();
    request();
    request();
    // Requests 0 and 1 hold both places, so 3 and 4 have to wait.
    EXPECT_FALSE(started.tryTake());
    requests[1].cancel();
    // The freed place goes to 3: request 2 has left the queue, and 4 came later.
    EXPECT_EQ(started.take(), 3);
    requests[0].cancel();
    EXPECT_EQ(started.take(), 4);
}

TEST(AsyncPingerDispatcher, ASeriesWithoutAThreadEndsAndFreesItsPlace) {
    struct Refused : NotingThreadHandler {
        using NotingThreadHandler::NotingThreadHandler;
        // Stands for a system that cannot start another thread. The exception must not leave
        // ping(); the series ends as canceled instead.
        void execute(std::function<void(RunLoop&)>) override { throw std::runtime_error("no thread left"); }
    };
    platform::Channel<int> unused(1);
    AsyncPingerDispatcher dispatcher(1, [&] { return std::make_shared<Refused>(0, unused); });
    // There is one place, so the second round would wait forever if the first had not given it
    // back.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(summary(dispatcher.ping({}, Context())), "canceled");
}

} // namespace

} // namespace kestovane::VantoNetworking
