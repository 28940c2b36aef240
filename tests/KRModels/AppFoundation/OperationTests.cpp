/*
 * Checks how operations move through a queue when they are cancelled, released or finished late,
 * and how a pool lends its items. An operation here stays executing until somebody calls finish or
 * cancels it, so the tests decide when a place in the queue becomes free. They wait for promises
 * with a time limit, which turns a stuck queue into a failure instead of a hang.
 */
#include "KRModels/AppFoundation/KRAsynchronousOperation.h"
#include "KRModels/AppFoundation/Pool.h"

#include <gtest/gtest.h>
#include <thread>

using namespace kestovane;
using namespace std::chrono_literals;

namespace {

// Announces that it has begun but does not finish by itself. The count goes up before the promise
// is resolved, so whoever waited for begun sees it, and it is atomic because the work may run on
// another thread.
struct Work : KRAsynchronousOperation {
    platform::Promise<> begun;
    std::atomic<int> runs = 0;
    void executeAsyncronousBlock() override {
        ++runs;
        begun.resolve();
    }
};

auto soon() { return platform::Context().withTimeout(10s); }

} // namespace

TEST(KRAsynchronousOperationTest, ACancelledOneLetsItsQueueGoOn) {
    auto first = std::make_shared<Work>(), second = std::make_shared<Work>(), third = std::make_shared<Work>();
    OperationQueue queue("test", 1);
    second->addDependency(*first);
    third->addDependency(*second);
    // They are added last one first, so only the dependencies can bring them into the right order.
    for (const auto& work : {third, second, first}) queue.addOperation(work);
    ASSERT_TRUE(first->begun.wait(soon()));
    EXPECT_TRUE(first->isExecuting());

    second->cancel(); // while it waits for the first
    // Cancelling does not skip the wait: the operation finishes once its dependency has, and then
    // without running.
    EXPECT_FALSE(second->isFinished());
    first->finish();
    // A cancelled operation that finished counts as done for those that depend on it.
    ASSERT_TRUE(third->begun.wait(soon()));
    EXPECT_TRUE(second->isFinished());
    EXPECT_EQ(second->runs, 0);
    // The work never calls finish before this, so the cancel alone has to finish the operation.
    // The later finish must then do no harm.
    third->cancel(); // while it works
    EXPECT_TRUE(third->finished().wait(soon()));
    third->finish();
    EXPECT_EQ(third->runs, 1);
}

TEST(KRAsynchronousOperationTest, AReadyOneIsFinishedAtOnce) {
    auto work = std::make_shared<Work>();
    work->cancel();
    // It has no dependencies to wait for, so it finishes at once, even outside a queue. Added
    // afterwards, it must not block the next one.
    EXPECT_TRUE(work->isFinished());
    OperationQueue queue("test");
    queue.addOperation(work);
    auto next = std::make_shared<Work>();
    queue.addOperation(next);
    ASSERT_TRUE(next->begun.wait(soon()));
    EXPECT_EQ(work->runs, 0);
    next->finish(); // or the queue keeps it
}

TEST(KRAsynchronousOperationTest, AReleasedQueueLetsOthersGoOn) {
    auto dropped = std::make_shared<Work>(), next = std::make_shared<Work>();
    next->addDependency(*dropped);
    OperationQueue queue("test");
    queue.addOperation(next);
    // The temporary queue is gone at the end of this statement. Its operation has not run and is
    // cancelled, which frees the one waiting in the other queue.
    OperationQueue("released", 0).addOperation(dropped);
    ASSERT_TRUE(next->begun.wait(soon()));
    EXPECT_TRUE(dropped->isCancelled());
    EXPECT_EQ(dropped->runs, 0);
    next->finish();
}

TEST(KRAsynchronousOperationTest, ItsWorkMayEndAfterACancel) {
    struct Download : KRAsynchronousOperation {
        explicit Download(platform::Promise<> answer) : answer(std::move(answer)) {}
        const platform::Promise<> answer;
        void executeAsyncronousBlock() override {
            // The callback holds a strong pointer, so the operation lives until the answer comes,
            // even if its queue has let go of it. With a bare this, finish could be called on a
            // destroyed object.
            answer.then([download = shared_from_this()](const auto&) { download->finish(); });
        }
    };
    const platform::Promise<> answer;
    auto download = std::make_shared<Download>(answer);
    const std::weak_ptr<Download> weak = download;
    download->main();
    download->cancel();
    download.reset(); // as its queue does
    ASSERT_FALSE(weak.expired());
    answer.resolve();
    // Resolving also drops the callback and with it the last pointer, so nothing is leaked.
    EXPECT_TRUE(weak.expired());
}

TEST(PoolTest, HandsOutWhatIsFree) {
    Pool<int> pool({1, 2});
    EXPECT_EQ(pool.acquire(), 1);
    // Reaches only the items that are free: 1 is lent out and stays as it is, while 2 becomes 12.
    ASSERT_TRUE(pool.forEach([](int& item) { item += 10; }));
    EXPECT_EQ(pool.acquire(), 12);
    std::atomic<int> third = 0;
    // Both items are out, so this waits until one is released. If release comes first, the thread
    // finds the 7 at once, so either order gives the same result.
    std::thread waiting([&] { third = pool.acquire(); });
    pool.release(7);
    waiting.join();
    EXPECT_EQ(third, 7);
}
