/*
 * Tests what threads wait with and pass results through: errors, queues, contexts, tasks,
 * promises, channels and notifications. Where time matters, many tests use a VirtualClock, which
 * moves when the test advances it, so hours pass at once and results are exact; others run on real
 * time with generous limits. An empty or reading Queue::sync serves as a barrier: closures queued
 * before it have run, and what they wrote can be read.
 */
#include "clock/VirtualClock.h"
#include "platform/Channel.h"
#include "platform/NotificationCenter.h"
#include "platform/Task.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace platform;
using namespace std::chrono_literals;

TEST(ErrorTest, KeepsItsIdentityThroughWrappingAndJoining) {
    const Error closed("closed");
    Error wrapped = wrap("open session", wrap("dial", closed));
    EXPECT_EQ(wrapped.text(), "open session: dial: closed");
    EXPECT_TRUE(wrapped.is(closed));
    // Errors made of a text alone match by identity, not by text. Those with a domain and a code
    // match by these two: further down, ("posix", 13) is found although the texts differ.
    EXPECT_FALSE(wrapped.is(Error("closed")));

    Error both = join({Error::with(42, "answer"), Error("posix", 13, "denied")});
    EXPECT_EQ(both.text(), "answer\ndenied");
    ASSERT_NE(both.as<int>(), nullptr);
    EXPECT_EQ(*both.as<int>(), 42);
    EXPECT_TRUE(wrap("", both).is(Error("posix", 13, "")));

    // The cause `closed` does not show in the text, yet is() finds it.
    Error typed = wrap("read", Error::with(7, "seven", {closed}));
    EXPECT_EQ(typed.text(), "read: seven");
    EXPECT_TRUE(typed.is(closed));
    EXPECT_EQ(*typed.as<int>(), 7);
    EXPECT_EQ(both.code(), 13);
}

TEST(QueueTest, RunsInOrderOnVirtualTime) {
    VirtualClock clock;
    Queue queue("test", clock);
    std::string log;
    queue.after(2s, [&] { log += 'c'; });
    queue.after(1s, [&] {
        log += 'b';
        // Counted from the moment its outer closure runs: 1 s + 500 ms = 1.5 s, hence before the
        // 'c' that is due at 2 s.
        queue.after(500ms, [&] { log += '+'; });
    });
    WorkItem never = queue.after(1s, [&] { log += 'x'; });
    never.cancel();
    queue.async([&] { log += 'a'; });
    clock.advance(1s);
    EXPECT_EQ(queue.sync([&] { return log; }), "ab");
    clock.advance(60s);
    EXPECT_EQ(queue.sync([&] { return log; }), "ab+c");
}

TEST(QueueTest, TimerRepeatsUntilReleased) {
    VirtualClock clock;
    Queue queue("test", clock);
    int fired = 0;
    {
        // First after 1 s, then every 5 s: it fires at 1, 6 and 11 s. The scope's end releases it,
        // so the next 60 s add nothing to the 3.
        Source timer = queue.every(1s, 5s, [&] { ++fired; });
        clock.advance(11s);
    }
    clock.advance(60s);
    EXPECT_EQ(queue.sync([&] { return fired; }), 3);
}

TEST(QueueTest, WatchesDescriptors) {
    int pair[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, pair), 0);
    Queue queue("test");
    Promise<char> received;
    Source watch = queue.watch(pair[0], 1 /* POLLIN */, [&](short) {
        char byte = 0;
        ::read(pair[0], &byte, 1) == 1 ? received.resolve(byte) : received.reject(Error("read"));
    });
    ASSERT_EQ(::write(pair[1], "z", 1), 1);
    EXPECT_EQ(received.wait(Context().withTimeout(5s)).value_or(0), 'z');
    // Cancelled on the queue itself, so that no callback is in the middle of its read when the
    // descriptors are closed.
    queue.sync([&] { watch.cancel(); });
    ::close(pair[0]);
    ::close(pair[1]);
}

TEST(QueueTest, LetsGoOfACancelledWatchAtOnce) {
    Queue queue("test");
    int sockets[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
    Promise<> released;
    // A shared_ptr runs its deleter even for a null pointer. As the closure becomes the only
    // owner, `released` tells when the queue has destroyed that closure.
    std::shared_ptr<void> held(nullptr, [released](void*) { released.resolve(); });
    Source watch = queue.watch(sockets[0], POLLIN, [held = std::move(held)](short) {});
    queue.sync([] {});
    watch.cancel();
    EXPECT_TRUE(released.wait(Context().withTimeout(10s))) << "nothing else wakes the queue";
    ::close(sockets[0]);
    ::close(sockets[1]);
}

TEST(QueueTest, ABusyQueueMissesATimersFires) {
    Queue queue("test");
    int fired = 0;
    Promise<int> counted;
    Source timer = queue.every(1ms, 1ms, [&] { ++fired; });
    // These keep the queue busy for at least 25 ms, in which the timer falls due again and again.
    // The missed fires must not be made up for.
    for (int i = 0; i < 5; ++i) queue.async([] { std::this_thread::sleep_for(5ms); });
    // The inner closure queues up behind whatever fell due during the sleeps, so such a fire is
    // counted before `fired` is read.
    queue.async([&] { queue.async([&] { counted.resolve(fired); }); });
    EXPECT_LE(*counted.wait(), 2); // one may have come before the queue was busy
}

TEST(QueueTest, CanBeReleasedFromItsOwnClosure) {
    auto queue = std::make_shared<Queue>("test");
    Promise<> released;
    // The move below empties `queue`, so the call needs a pointer of its own. The closure then
    // holds the last reference and destroys the queue on the queue's own thread, which must not
    // wait for itself.
    Queue* raw = queue.get();
    raw->async([queue = std::move(queue), released]() mutable {
        queue.reset();
        released.resolve();
    });
    EXPECT_TRUE(released.wait(Context().withTimeout(5s)));
}

TEST(QueueTest, ReleasesWhatItNoLongerRuns) {
    Queue queue("test");
    auto held = std::make_shared<int>();
    Promise<> begun, go;
    // Occupies the queue until `go`, so that the closures added below are still pending when
    // stop() comes.
    queue.async([=] {
        begun.resolve();
        go.wait();
    });
    begun.wait();
    WorkItem handle = queue.after(1h, [held] { ++*held; });
    queue.async([held] { ++*held; });
    queue.stop();
    queue.async([held] { ++*held; });
    // The delayed closure, the pending one and the one added after stop() are all destroyed by
    // now, though `handle` still exists and the queue is still busy.
    EXPECT_EQ(held.use_count(), 1);
    EXPECT_EQ(*held, 0);
    go.resolve();
}

TEST(ContextTest, EndsWithItsParentItsDeadlineAndItsCause) {
    VirtualClock clock;
    Context parent(clock);
    Context child = parent.withTimeout(2s);
    // Its own hour doesn't help: it ends with its parent after 2 s.
    Context grandchild = child.withTimeout(1h);
    EXPECT_FALSE(grandchild.done());
    clock.advance(2s);
    EXPECT_TRUE(grandchild.error()->is(ErrDeadlineExceeded));
    EXPECT_FALSE(parent.done());

    Context other = parent.withCancel();
    const Error reason("stopped");
    // Taken before the end, it becomes readable with it, so a context can be polled beside
    // sockets.
    int descriptor = other.descriptor();
    parent.cancel(reason);
    EXPECT_TRUE(other.error()->is(reason));
    char buffer[8];
    EXPECT_EQ(::read(descriptor, buffer, 8), 8);
}

TEST(TaskTest, GivesItsResultAndStopsWhenReleased) {
    Task<int> task("answer", [](const Context&) { return 42; });
    EXPECT_EQ(task.wait().value_or(0), 42);

    std::atomic<bool> stopped = false;
    {
        Task<> keeper;
        // Leaving the scope has to cancel the sleep, which then returns false, and wait for the
        // task: `stopped` is read right afterwards.
        keeper = Task<>("sleeper", [&](const Context& context) { stopped = !context.sleep(1h); });
    }
    EXPECT_TRUE(stopped);
}

// The closure drops the last reference to its queue on that queue's thread and then stays busy
// until `mayEnd`. That is resolved only after the unrelated task is released, so a release that
// joined the busy thread as well would hang here.
TEST(TaskTest, ReleasingOneWaitsForNoOther) {
    // Copies of a Promise share one state, so the closure can capture them by value and need not
    // rely on this scope.
    const Promise<> isLast, isReleased, mayEnd;
    auto queue = std::make_shared<Queue>("stranger");
    queue->async([isLast, isReleased, mayEnd, queue]() mutable {
        isLast.wait();
        queue.reset(); // whoever comes next joins this thread, once it has ended
        isReleased.resolve();
        mayEnd.wait();
    });
    queue.reset();
    isLast.resolve();
    isReleased.wait();
    Task<>("other", [](const Context&) {}).wait(); // and released
    mayEnd.resolve();
    joinThoseLeft(10s);
}

TEST(TaskTest, SleepsOnVirtualTime) {
    VirtualClock clock;
    int rounds = 0;
    Task<> task("rounds", Context(clock), [&](const Context& context) {
        while (rounds < 5 && context.sleep(15s)) ++rounds;
    });
    EXPECT_TRUE(clock.advanceUntil([&] { return task.isFinished(); }));
    EXPECT_EQ(rounds, 5);
    // A new VirtualClock starts at the same moment as `clock` did, so the difference is the time
    // slept: 5 rounds of 15 s.
    EXPECT_EQ(clock.now() - VirtualClock().now(), 75s);
}

TEST(PromiseTest, SettlesOnceAndTimesOut) {
    VirtualClock clock;
    Queue queue("test", clock);
    Promise<int> promise(clock);
    promise.timeout(queue, 5s, Error("too late"));
    std::atomic<int> seen = 0;
    promise.then(queue, [&](const Result<int>& result) { seen = result ? *result : -1; });
    clock.advance(5s);
    EXPECT_EQ(seen, -1);
    // The timeout has settled the promise, so a late value is turned down and the error stays.
    EXPECT_FALSE(promise.resolve(1));
    EXPECT_EQ(promise.wait().error().text(), "too late");
    EXPECT_EQ(Promise<int>(clock).wait(Context(clock).withTimeout(0s)).error().text(), "context deadline exceeded");
}

TEST(ChannelTest, IsBoundedOrderedAndClosable) {
    Channel<std::unique_ptr<int>> channel(2);
    EXPECT_TRUE(channel.tryPut(std::make_unique<int>(1)));
    EXPECT_TRUE(channel.tryPut(std::make_unique<int>(2)));
    auto third = std::make_unique<int>(3);
    EXPECT_FALSE(channel.tryPut(std::move(third)));
    // std::move is only a cast: a tryPut that finds the channel full must leave the pointer with
    // the caller, who passes it on below.
    ASSERT_TRUE(third);
    Task<> putter("putter", [&](const Context& context) { channel.put(std::move(third), context); });
    EXPECT_EQ(**channel.take(), 1);
    // Taking 1 made room for 3. The put has to be over before close(), after which a put is
    // refused, while values already inside can still be taken.
    putter.wait();
    channel.close();
    EXPECT_EQ(**channel.take(), 2);
    EXPECT_EQ(**channel.take(), 3);
    EXPECT_FALSE(channel.take());
    EXPECT_FALSE(channel.put(nullptr, Context()));
}

TEST(NotificationCenterTest, PostsToObserversUntilTheyEnd) {
    NotificationCenter center;
    int sum = 0;
    auto observer = center.observe("value", [&](const Notification& n) { sum += std::any_cast<int>(n.object); });
    // Without a queue the observer runs within post(), so a plain int will do.
    center.post("value", 2);
    center.post("other", 10);
    observer.reset();
    center.post("value", 20);
    EXPECT_EQ(sum, 2);
}

TEST(NotificationCenterTest, AnObserverHearsNothingAfterItsEnd) {
    NotificationCenter center;
    Queue queue("test");
    int heard = 0;
    auto onQueue = center.observe("value", queue, [&](const Notification&) { ++heard; });
    // While this closure occupies the queue, the posted notification can only line up. The
    // observer ends before its turn, and the empty sync below lets that turn pass.
    queue.sync([&] {
        center.post("value"); // has its turn afterwards
        onQueue.reset();
    });
    queue.sync([] {});
    EXPECT_EQ(heard, 0);

    NotificationCenter::Observer second;
    // Ends the second observer while the same post is still going round, so the second must be
    // checked again just before its turn.
    auto first = center.observe("value", [&](const Notification&) { second.reset(); });
    second = center.observe("value", [&](const Notification&) { ++heard; });
    center.post("value");
    EXPECT_EQ(heard, 0);
}
