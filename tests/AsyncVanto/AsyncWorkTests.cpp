/*
 * Tests work that passes from one thread to another: operations in a queue, bodies on a thread of
 * their own, elements of streams and uses of a control. Promises and waits for tasks put the
 * threads in order, not pauses, so the results don't hang on timing. Shared logs and counters are
 * read once the work that writes them has ended.
 */
#include "AsyncVanto/AsyncExecutableThread.h"
#include "AsyncVanto/AsyncQueue.h"
#include "AsyncVanto/ControlStream.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace platform;
using namespace std::chrono_literals;

namespace {

const Error broken("broken");

// Refers to the test's log, which therefore has to outlive the queue that performs the step.
struct Step {
    int number;
    std::string& log;
    Result<int> perform() {
        log += std::to_string(number); // unguarded: the thread sanitizer sees an overlap
        if (number == 2) return fail(broken);
        return number;
    }
};

enum class Name { ping, dns };
std::string threadName(Name name) { return name == Name::ping ? "ping" : "dns"; }

struct Slider : ActionControl {
    void setAction(Closure action) override { this->action = std::move(action); }
    Closure action;
};

} // namespace

TEST(AsyncQueueTest, RunsOneAfterTheOtherAndAnswersEachCaller) {
    std::string log;
    AsyncOperationQueue<Step> queue;
    std::atomic<int> sum = 0;
    {
        std::vector<Task<>> callers;
        for (int i = 0; i < 8; ++i)
            callers.emplace_back("caller", [&, i](const Context&) {
                auto outcome = queue.performSerially({i, log});
                EXPECT_EQ(outcome.has_value(), i != 2);
                // A failure counts as 100, so that it shows in the sum.
                sum += outcome.value_or(100);
            });
        for (auto& caller : callers) caller.wait();
    }
    // The callers race, so the order of the digits is open and only their number is checked. The
    // step that fails logs its digit, too.
    EXPECT_EQ(log.size(), 8u);
    // 0 to 7 make 28; without the failed 2 that is 26, and 100 stands in for it.
    EXPECT_EQ(sum, 126);

    std::string order;
    {
        AsyncQueue closures;
        for (char c : {'a', 'b', 'c'}) closures.dispatchOperation([&, c] { order += c; });
        // Queued behind the three closures, so it sees what they all wrote.
        EXPECT_EQ(closures.performSerially([&] { return order; }), "abc");
        // Nobody waits for this one. That it is in the order below shows that the queue finishes
        // its work before it is gone.
        closures.dispatchOperation([&] { order += 'd'; });
    }
    EXPECT_EQ(order, "abcd");
}

TEST(AsyncExecutableThreadTest, RunsBodiesOnItsThreadUntilCancelled) {
    AsyncExecutableThreadProvider<Name> provider;
    auto thread = provider.thread(Name::ping);
    EXPECT_EQ(provider.thread(Name::ping), thread);
    EXPECT_NE(provider.thread(Name::dns), thread);

    EXPECT_EQ(thread->execute([] { return Queue::currentLabel(); }), "ping-AsyncExecutableThread");
    EXPECT_TRUE(thread->execute([]() -> Result<> { return fail(broken); }).error().is(broken));

    // They hold a body on the thread, begun but not ended, while the test cancels.
    Promise<> begun, go;
    Task<> running("running", [&](const Context&) -> Result<> {
        return thread->execute([&] {
            begun.resolve();
            go.wait();
        });
    });
    begun.wait();
    // This may reach the thread before or after the cancellation; it has to fail either way.
    Task<> waiting("waiting", [&](const Context&) -> Result<> { return thread->execute([] {}); });
    thread->cancel();
    // Checked before go is resolved: a waiting body is refused at once, not when the running one
    // ends.
    EXPECT_TRUE(waiting.wait().error().is(AsyncExecutableThread::cancelled));
    go.resolve();
    // The body under way isn't cut short and still reports success.
    EXPECT_TRUE(running.wait());
    EXPECT_FALSE(thread->execute([] {}));
}

TEST(AsyncSequenceTest, NotificationsBecomeElementsUntilTheConsumerStops) {
    NotificationCenter center;
    auto counted = std::make_shared<int>(0);
    {
        auto numbers = Notification::stream("value", 7, center).map([counted](const platform::Notification& n) {
            ++*counted;
            return std::any_cast<int>(n.object) * 2;
        });
        // Wrong object, then wrong name; the third alone fits both and gives 7 * 2 = 14.
        center.post("value", 1);
        center.post("other", 7);
        center.post("value", 7);
        EXPECT_EQ(numbers.next(Context()), 14);
        EXPECT_EQ(*counted, 1);
    }
    // The closure's share of the counter is gone, so the sequence has released what it captured.
    EXPECT_EQ(counted.use_count(), 1);
}

TEST(AsyncSequenceTest, TaskHandlesEachElement) {
    AsyncStream<int>::Buffer buffer;
    AsyncStream<int> numbers([&](auto own) { return buffer = own; });
    std::string log;
    Promise<> second;
    Task<> reader = AsyncSequences::task(numbers, [&](int n) {
        log += std::to_string(n);
        if (n == 2) second.resolve();
    });
    buffer->tryPut(1);
    buffer->tryPut(2);
    // Without this wait the cancellation could come before the elements are handled.
    second.wait();
    reader.cancel();
    EXPECT_TRUE(reader.wait());
    // The reader has ended by now, so this element reaches no handler.
    buffer->tryPut(3);
    EXPECT_EQ(log, "12");
}

TEST(AsyncSequenceTest, ATaskEndsFromItsOwnHandlerToo) {
    AsyncStream<int>::Buffer buffer;
    AsyncStream<int> numbers([&](auto own) { return buffer = own; });
    const Promise<> released;
    Task<> reader;
    // The closure resolves a copy of the promise, which shares its state with the one that the
    // test waits for.
    reader = AsyncSequences::task(numbers, [&reader, released, count = 0](int) mutable {
        if (++count < 3) return;
        // Lets go of the very task that runs this handler, at the third element. The elements are
        // put in after the assignment outside is complete, so the two don't collide.
        reader = {};
        released.resolve();
    });
    for (int i = 0; i < 3; ++i) buffer->tryPut(i);
    EXPECT_TRUE(released.wait(Context().withTimeout(10s)));
}

TEST(AsyncSequenceTest, OperationsStopAtTheFirstFailure) {
    std::string log;
    auto failAtTwo = [&](int n) -> Result<> {
        log += std::to_string(n);
        if (n == 2) return fail(broken);
        return {};
    };
    EXPECT_TRUE(asyncForEach(std::vector{1, 2, 3}, failAtTwo).error().is(broken));
    // The 3 is never visited.
    EXPECT_EQ(log, "12");
    EXPECT_EQ(asyncFilter(std::vector{1, 2, 3}, [](int n) -> Result<bool> { return n != 2; }), (std::vector{1, 3}));
}

TEST(ControlStreamTest, YieldsTheControlForEachUse) {
    auto slider = std::make_shared<Slider>();
    // Plays a use of the control on the main queue, and tells whether an action is set.
    auto use = [&] {
        return Queue::main().sync([&] {
            if (slider->action) slider->action();
            return bool(slider->action);
        });
    };
    {
        auto uses = Controls::stream(slider);
        EXPECT_TRUE(use());
        EXPECT_EQ(uses.next(Context()), slider);
    }
    // With the stream gone, the control has lost its action.
    EXPECT_FALSE(use());
}
