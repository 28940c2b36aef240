#include "KRModels/network/Pellowen.h"

#include "platform/Channel.h"
#include "rig/Tunnel.h"

#include <gtest/gtest.h>

namespace kestovane::KRModels {
namespace {

using namespace std::chrono_literals;
using platform::Bytes;

/// Answers on its loopback interface and, through a tunnel, from a host that a test can make slow.
struct PellowenTest : testing::Test {
    void SetUp() override { RIG_OR_SKIP(); }

    std::unique_ptr<Pellowen> pinger(const std::string& address, const PingConfiguration& configuration) {
        return host.run([&] {
            auto made = Pellowen::create(Pellowen::Destination::withIPv4Address(address), configuration, queue).value();
            made->observer = [this](const PingResponse& response) { responses.tryPut(response); };
            made->finished = [this](const PingResult& result) { results.tryPut(result); };
            return made;
        });
    }
    /// "0", "1:responseTimeout": the next response.
    std::string next() {
        last = responses.take(platform::Context().withTimeout(10s)).value();
        return std::to_string(last.sequenceNumber) + (last.error ? ":" + last.error->text() : "");
    }

    const rig::Host host, far;
    platform::Channel<PingResponse> responses{1000};
    platform::Channel<PingResult> results{1000};
    PingResponse last;
    platform::Queue queue{"observer"};
};

TEST_F(PellowenTest, RunsASeriesBesideOtherPingers) {
    auto noise = pinger("127.0.0.2", {.pingInterval = 0});
    noise->observer = nullptr;
    ASSERT_TRUE(noise->startPinging());

    auto series = pinger("127.0.0.1", {.pingInterval = 0.05, .haltAfterTarget = false});
    series->targetCount = 3;
    ASSERT_TRUE(series->startPinging());
    for (const char* expected : {"0", "1", "2"}) EXPECT_EQ(next(), expected);
    const auto result = results.take().value();
    EXPECT_EQ(result.packetsTransmitted, 3);
    EXPECT_EQ(result.packetLoss(), 0);
    EXPECT_EQ(series->currentCount(), 3u);
    EXPECT_GT(noise->currentCount(), 10u);

    series->stopPinging(true);
    series->targetCount = 1;
    series->configuration.haltAfterTarget = true;
    for (int round = 0; round < 2; ++round) { // each opens a socket of its own
        ASSERT_TRUE(series->startPinging());
        EXPECT_EQ(next(), "0");
    }
}

TEST_F(PellowenTest, AnOldTimerNeverEndsANewRound) {
    rig::Tunnel tunnel(host, "10.8.0.1/24", far, "10.8.0.2/24", [](Bytes) { return std::vector<Bytes>(); });
    auto silent = pinger("10.8.0.2", {.pingInterval = 10, .timeoutInterval = 0.5});
    ASSERT_TRUE(silent->startPinging());
    std::this_thread::sleep_for(300ms);
    silent->stopPinging(false);
    ASSERT_TRUE(silent->startPinging());
    EXPECT_EQ(next(), "0:responseTimeout");
    EXPECT_GE(last.duration, 0.5);
}

TEST_F(PellowenTest, ALateAnswerIsNoneToTheNextSeries) {
    std::vector<Bytes> held;
    rig::Tunnel tunnel(host, "10.8.0.1/24", far, "10.8.0.2/24", rig::Tunnel::passAll, [&](Bytes packet) {
        held.push_back(std::move(packet));
        return held.size() == 2 ? std::vector<Bytes>{held[0]} : std::vector<Bytes>();
    });
    auto slow = pinger("10.8.0.2", {.pingInterval = 10, .timeoutInterval = 0.5});
    slow->targetCount = 1;
    for (int series = 0; series < 2; ++series) {
        ASSERT_TRUE(slow->startPinging());
        EXPECT_EQ(next(), "0:responseTimeout");
    }
}

TEST_F(PellowenTest, TellsWhatCouldNotBeSent) {
    auto unreachable = pinger("198.51.100.1", {.pingInterval = 0.01});
    ASSERT_TRUE(unreachable->startPinging());
    for (int round = 0; round < 2; ++round) EXPECT_EQ(next(), "0:requestError(Network is unreachable)");
}

} // namespace
} // namespace kestovane::KRModels
