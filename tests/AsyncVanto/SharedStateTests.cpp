/*
 * Tests the types that hold state for several threads: an atomic value, a completion that runs
 * once, a shared array, a task completed from outside and a bag of tasks. Races are made with
 * eight threads that run one body, and are judged by totals that hold in whatever order the
 * threads run. Timeouts run on a virtual clock, so their limits can be checked to the millisecond.
 */
#include "AsyncVanto/Atomic.h"
#include "AsyncVanto/PendingTask.h"
#include "AsyncVanto/QueueProtectedArray.h"
#include "AsyncVanto/TaskBag.h"
#include "clock/VirtualClock.h"
#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace platform;
using namespace std::chrono_literals;

namespace {

/// Runs `body(number of the thread)` on eight threads at once.
template <class Body>
void onManyThreads(Body body) {
    // All threads share the one body, including what it captures by value. It may be taken by
    // reference, as they are joined before this returns.
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) threads.emplace_back([&, i] { body(i); });
    for (std::thread& thread : threads) thread.join();
}

const Error broken("broken");

} // namespace

TEST(AtomicTest, ModifiesInOneStep) {
    Atomic<int> sum(0);
    onManyThreads([&](int) {
        for (int i = 0; i < 1000; ++i) sum.modify([](int& n) { ++n; });
    });
    // Gives back the old value, 8 * 1000; a lost update would make it smaller.
    EXPECT_EQ(sum.swap(1), 8000);
    Result<> outcome = sum.modify([](int& n) -> Result<> {
        n = 5;
        return fail(broken);
    });
    EXPECT_TRUE(outcome.error().is(broken));
    // A failure is passed on, but what the closure changed before it stays changed.
    EXPECT_EQ(sum.value(), 5);
}

TEST(OneShotCompletionTest, IsCalledOnce) {
    std::atomic<int> calls = 0;
    // Declared before it gets its value, as the handler refers to it.
    std::function<void(int)> completion;
    completion = OneShotCompletion<int>([&](int value) {
        ++calls;
        completion(value); // finds no handler
    });
    onManyThreads([&](int i) { completion(i); });
    EXPECT_EQ(calls, 1);
}

TEST(QueueProtectedArrayTest, SharesItsElementsBetweenThreads) {
    QueueProtectedArray<int> list;
    // The copy shares its elements with the list, which therefore counts what is appended here.
    onManyThreads([copy = list](int thread) mutable {
        for (int i = 0; i < 100; ++i) {
            // Thread 3 adds 300 to 399, for example, so that 0 to 799 come once each, in an open
            // order.
            copy.append(thread * 100 + i);
            EXPECT_TRUE(copy.contains(thread * 100 + i));
        }
    });
    EXPECT_EQ(list.count(), 800u);
    auto even = list.filter([&](int n) {
        if (n == 2) list.append(1000); // a closure may use its own list
        return n % 2 == 0;
    });
    // Half of 800. The 1000 is even, too, but was added while the filter ran, and isn't among its
    // results.
    EXPECT_EQ(even.size(), 400u);
    EXPECT_EQ(list.last(), 1000);
    list.removeAll();
    EXPECT_FALSE(list.last() || list.randomElement() || list.first([](int) { return true; }));
}

TEST(QueueProtectedArrayTest, PassesErrorsOn) {
    QueueProtectedArray<int> list{1, 2, 3};
    int calls = 0;
    Result<std::optional<int>> found = list.first([&](int n) -> Result<bool> {
        ++calls;
        if (n == 2) return fail(broken);
        return false;
    });
    EXPECT_TRUE(found.error().is(broken));
    // The search ends at the failure, without a look at the 3.
    EXPECT_EQ(calls, 2);
}

TEST(QueueProtectedArrayTest, IsAPlainArrayInJson) {
    auto list = coding::fromJson<QueueProtectedArray<std::string>>(R"(["a","b"])");
    ASSERT_TRUE(list);
    list->append("c");
    EXPECT_EQ(coding::toJson(*list), R"(["a","b","c"])");
    EXPECT_EQ(coding::fromJson<QueueProtectedArray<std::string>>("[1]").error().text(),
              "[0]: expected a text, found number");
}

TEST(PendingTaskTest, HasOneWinner) {
    auto pending = PendingTask<int>::make();
    std::atomic<int> refused = 0;
    onManyThreads([&](int i) {
        auto outcome = pending.resume(i);
        // Counts a refusal only if it has the right reason.
        if (!outcome && outcome.error().is(PendingTaskError::continuationResumedMoreThanOneTime)) ++refused;
    });
    // Which thread wins is open, so the value isn't checked, only that there is one.
    EXPECT_TRUE(pending.task().wait());
    EXPECT_EQ(refused, 7);
}

TEST(PendingTaskTest, EndsByItsTimeout) {
    VirtualClock clock;
    Queue queue("test", clock);
    // Both would end with 7 after two seconds.
    auto late = PendingTask<int>::make(queue, 2s, 7), inTime = PendingTask<int>::make(queue, 2s, 7);
    clock.advance(1999ms);
    EXPECT_FALSE(late.didUtilizeContinuation());
    // Resuming succeeds here, though what it hands over is an error.
    EXPECT_TRUE(inTime.resume(broken));
    clock.advance(1ms);
    EXPECT_EQ(late.task().wait().value_or(0), 7);
    // The timeout was the one resumption that counts.
    EXPECT_FALSE(late.resume(8));
    // The timeout has passed for this one, too, and didn't replace its earlier outcome.
    EXPECT_TRUE(inTime.task().wait().error().is(broken));
}

TEST(TaskBagTest, KeepsUnfinishedTasksAndCancelsThem) {
    VirtualClock clock;
    // Outlives the bag, since the sleepers still write to it while the bag ends.
    std::atomic<int> cancelled = 0;
    {
        TaskBag bag;
        auto sleeper = [&](const Context& context) -> Result<> {
            auto slept = Tasks::sleep(context, 60);
            if (!slept) ++cancelled;
            return slept;
        };
        for (int i = 0; i < 2; ++i) disposed(Task<>("sleeper", Context(clock), sleeper), bag);
        disposed(Task<int>("quick", Context(clock), [](const Context&) { return 1; }), bag);
        // The count falls from 3 to 2 when the quick task ends. The limit stays below the
        // sleepers' 60 seconds, so they can't be the ones that finished.
        EXPECT_TRUE(clock.advanceUntil([&] { return bag.count() == 2; }, 59s));
    }
    EXPECT_EQ(cancelled, 2);
}
