/*
 * Tests debouncing, throttling and interval arithmetic. The clock is virtual and moves only when a
 * test advances it, so the log can be compared as one exact text, with both order and times.
 * Lower-case notes are the calls themselves; upper-case ones run when a newer call replaces one
 * that still waits.
 */
#include "AsyncVanto/Atomic.h"
#include "AsyncVanto/DispatchQueue.h"
#include "AsyncVanto/Throttler.h"
#include "clock/VirtualClock.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace platform;
using namespace std::chrono_literals;

namespace {

/// A queue on virtual time, and a log of what ran when: "a0 b1000" in milliseconds.
class RateLimitTest : public testing::Test {
protected:
    Closure note(std::string name) {
        return [this, name] {
            auto now = (clock.now() - start) / 1ms;
            log.modify([&](std::string& text) { text += name + std::to_string(now) + " "; });
        };
    }
    std::string logged() { return log.value(); }

    // Has to come before start and queue, whose initialisers use it.
    VirtualClock clock;
    Instant start = clock.now();
    Atomic<std::string> log;
    Queue queue{testing::UnitTest::GetInstance()->current_test_info()->name(), clock};
};

} // namespace

TEST_F(RateLimitTest, ThrottleRunsTheFirstAndTheLatest) {
    debounce(queue, 3s, note("other"));
    // Runs at once and opens a window of one second. A never appears, since a call that has run
    // can't be replaced.
    throttle(queue, 1s, note("a"), "context", note("A"));
    clock.advance(200ms);
    throttle(queue, 1s, note("b"), "context", note("B"));
    // Another context has a window of its own, so x doesn't wait behind b.
    throttle(queue, 1s, note("x"), this);
    clock.advance(200ms);
    // Replaces b, hence B at 400. The window that began at 0 isn't prolonged, so c runs at 1000.
    throttle(queue, 1s, note("c"), "context", note("C"));
    clock.advance(2s);
    EXPECT_EQ(logged(), "a0 x200 B400 c1000 ");
    throttle(queue, 1s, note("d"), "context"); // not cleaned up yet: waits for its window's end
    clock.advance(20s);
    throttle(queue, 1s, note("e"), "context");
    // Moves no time, but lets the queue run what is due now.
    clock.advance(0s);
    EXPECT_EQ(logged(), "a0 x200 B400 c1000 other3000 d3400 e22400 ");
}

TEST_F(RateLimitTest, DebounceRunsTheLast) {
    Promise<> begun, go;
    debounce(queue, 500ms, note("a"), {}, note("A"));
    clock.advance(100ms);
    // Replaces a at 100, and is itself due at 100 + 500 = 600.
    debounce(queue, 500ms, [&] {
        note("b")();
        begun.resolve();
        go.wait(); // meanwhile the next call comes
    });
    // Advanced in a task, since b blocks until this thread, which has to go on meanwhile, resolves
    // go.
    Task<> time("time", [&](const Context&) { clock.advance(500ms); });
    begun.wait();
    // Comes at 600, when b has begun and can't be replaced any more. It would be due at 1100, but
    // d takes its place while the clock still stands at 600, hence C600.
    debounce(queue, 500ms, note("c"), {}, note("C"));
    go.resolve();
    time.wait();
    debounce(queue, 500ms, note("d"));
    // Doesn't come due even after a day; its own context keeps it from replacing d.
    debounce(queue, DispatchTimeInterval::never, note("e"), "other");
    clock.advance(24h);
    EXPECT_EQ(logged(), "A100 b600 C600 d1100 ");
}

TEST_F(RateLimitTest, AReleasedQueueTakesItsCallsAlong) {
    auto released = std::make_unique<Queue>("released", clock);
    throttle(*released, 1s, [] {}, "opened by it");
    throttle(*released, 1s, note("a"), "opened by it", note("A"));
    throttle(queue, 1s, [] {}, "joined by it");
    throttle(*released, 1s, note("b"), "joined by it", note("B"));
    debounce(*released, 1s, note("c"), "debounced", note("C"));
    // Takes a, b and c along, and their replacement notes as well: none of the six is in the log.
    released.reset();
    // The window stays though the queue that opened it is gone, so d waits until 1000.
    throttle(queue, 1s, note("d"), "opened by it");
    clock.advance(1200ms);
    debounce(queue, 1s, note("e"), "debounced");
    clock.advance(1s);
    EXPECT_EQ(logged(), "d1000 e2200 ");
}

TEST_F(RateLimitTest, ThrottlerDelaysAndKeepsTheNewest) {
    Context context(clock);
    Throttler<std::string> throttler(1s);
    auto perform = [&](const std::string& value) { note(value)(); };
    throttler.update(context, "a", perform);
    clock.setDate({0}); // no matter
    Task<> second("second", context, [&](const Context& own) { throttler.update(own, "b", perform); });
    // Lets b be taken in first; otherwise c might not be the newer one.
    clock.settle();
    // Returns before the clock moves. The value c has taken the place of b, and is performed when
    // the window ends at 1000.
    throttler.update(context, "c", perform);
    clock.advance(5s);
    throttler.update(context, "d", perform);
    EXPECT_EQ(logged(), "a0 c1000 d5000 ");
}

TEST_F(RateLimitTest, ThrottledSequenceDropsWhatComesTooSoon) {
    AsyncStream<int>::Buffer buffer;
    AsyncStream<int> elements([&](auto own) { return buffer = own; }, clock);
    auto sequence = throttle(elements, 1s);
    EXPECT_FALSE(sequence.next(Context(clock).withTimeout(0s))); // which doesn't count as one
    Task<> reader("reader", Context(clock), [&](const Context& context) {
        while (auto element = sequence.next(context)) note(std::to_string(*element) + "@")();
    });
    // The elements come at 0, 400, 900, 1100, 2000 and 2200. Time counts from the last one let
    // through: 1100 passes although 900 came shortly before, and 2000 is dropped as only 900 after
    // 1100.
    for (Duration pause : {0ms, 400ms, 500ms, 200ms, 900ms, 200ms}) {
        clock.advance(pause);
        buffer->tryPut(7);
    }
    clock.settle();
    buffer->close();
    reader.wait();
    EXPECT_EQ(logged(), "7@0 7@1100 7@2200 ");
}

TEST(DispatchTimeIntervalTest, Calculates) {
    using Interval = DispatchTimeInterval;
    // Results beyond 64 bits stop at the nearest end: twice the longest, negated, is INT64_MIN,
    // and dividing that by -1, which doesn't fit either, gives INT64_MAX.
    const Interval longest(std::chrono::nanoseconds::max());
    struct {
        Interval result;
        // Nothing stands for never, which stays never in calculations and is also what a division
        // by zero gives.
        std::optional<std::int64_t> nanoseconds;
    } cases[] = {
        {2s, 2'000'000'000},
        {Interval(2s) + 500ms, 2'500'000'000},
        {Interval(1ms) * 10, 10'000'000},
        {Interval(1s) / 3, 333'333'333},
        {Interval(1s) / -3, -333'333'333},
        {Interval::never - 1s, std::nullopt},
        {Interval(1s) / 0, std::nullopt},
        {std::chrono::seconds::max(), INT64_MAX},
        {longest + 1ns, INT64_MAX},
        {longest * -2, INT64_MIN},
        {longest * -2 / -1, INT64_MAX},
        {longest * -2 - 1ns, INT64_MIN},
    };
    // The number after a failure is the index of its case.
    for (const auto& c : cases) EXPECT_EQ(c.result.nanoseconds(), c.nanoseconds) << &c - cases;
}
