/*
 * Checks the operators on streams by writing down what an observer receives and comparing it with
 * a line of text. Signals are fed by hand, so the order of the send calls in a test is the order
 * in which the operators see the events. A subscription lasts as long as the object that start
 * returned, which Record holds. Later tests cover observers that cause events themselves, long
 * queues of inner streams, and the lines that streams leave in the log.
 */
#include "BundleUtils/BundleUtils.h"
#include "KRLog/KRDDLogProxy.h"
#include "KRLog/KRLogFiles.h"
#include "KRModels/AppFoundation/SignalsLogging.h"

#include <gtest/gtest.h>
#include <thread>

using namespace kestovane;

namespace {

std::string text(int value) { return std::to_string(value); }
std::string text(const std::string& value) { return value; }
std::string text(std::monostate) { return "()"; }
// The overloads above have to come first: for int and the standard types, argument-dependent
// lookup would not find them here later on.
template <class A, class B>
std::string text(const std::pair<A, B>& pair) {
    return text(pair.first) + "+" + text(pair.second);
}

/// All that a stream has sent, "|" for its end: "1 2 |".
struct Record {
    std::string events;
    // Ends the subscription when released. It is declared after events because a stream may send
    // during start, when the text must already exist, and because it has to go before the text
    // does.
    std::shared_ptr<void> run;

    // An event is one of three things: an error, an empty optional for the end, or a value.
    template <class T>
    explicit Record(const Stream<T>& stream)
        : run(stream.start([this](const StreamEvent<T>& event) {
              events += (event ? *event ? text(**event) : "|" : event.error().text()) + " ";
          })) {}
    // The callback holds the address of this object, so a copy would not receive anything of its
    // own.
    Record(const Record&) = delete;
};

const platform::Error broken("broken");

} // namespace

TEST(SignalsTest, WithLatestFrom) {
    Signal<int> own;
    Signal<std::string> sampled;
    Record record(withLatestFrom(own.stream(), sampled.stream()));
    // Nothing has been sampled yet, so this value is lost. A sampled value is not used up: 2 and 3
    // both come with "a".
    own.send(1);
    sampled.send("a");
    own.send(2);
    own.send(3);
    sampled.send("b");
    own.send(4);
    own.send(platform::fail(broken)); // the end of the receiver does not count
    // The end of the sampled stream ends the result, so the "c" below is no longer seen.
    sampled.send(std::nullopt);
    sampled.send("c");
    EXPECT_EQ(record.events, "2+a 3+a 4+b | ");
}

TEST(SignalsTest, LeftZip) {
    Signal<int> own;
    Signal<std::string> other;
    Record record(leftZip(own.stream(), other.stream()));
    // These wait until the other side has a partner for them. The other value stands first in each
    // pair, and 3 is dropped when the other stream ends.
    for (int i : {1, 2, 3}) own.send(i);
    other.send("a");
    other.send("b");
    other.send(std::nullopt);
    EXPECT_EQ(record.events, "a+1 b+2 | ");
}

// With latest, the 1 replaces the first inner stream, so "b" is lost. merge hears both at once.
// concat starts the second after the first has ended, so "c" is lost and "d" arrives. The end
// comes when the outer stream and the inner ones still listened to are over.
TEST(SignalsTest, InnerStreamsByStrategy) {
    const struct {
        FlattenStrategy strategy;
        const char* events;
    } cases[] = {
        {FlattenStrategy::latest, "0+a 1+c 1+d | "},
        {FlattenStrategy::merge, "0+a 0+b 1+c 1+d | "},
        {FlattenStrategy::concat, "0+a 0+b 1+d | "},
    };
    for (const auto& [strategy, events] : cases) {
        Signal<int> outer;
        const Signal<std::string> inner[2];
        Record record(flatMapZip(outer.stream(), strategy, [&](int which) { return inner[which].stream(); }));
        outer.send(0);
        inner[0].send("a");
        outer.send(1);
        inner[0].send("b");
        inner[1].send("c"); // nobody listens yet when the streams come one after the other
        inner[0].send(std::nullopt);
        outer.send(std::nullopt);
        inner[1].send("d");
        inner[1].send(std::nullopt);
        EXPECT_EQ(record.events, events);
    }
    Signal<int> outer;
    Record record(switchMap(outer.stream(), [](int n) { return Signals::identityProducer(10 * n); }));
    outer.send(1);
    outer.send(2);
    // An error of the outer stream is passed on and ends the result, so 3 is not mapped.
    outer.send(platform::fail(broken));
    outer.send(3);
    EXPECT_EQ(record.events, "10 20 broken ");
}

TEST(SignalsTest, ReleasedRunsAreOver) {
    Signal<std::string> signal;
    Record empty(skipEmpty(signal.stream())), all(ignoreValues(signal.stream()));
    for (const char* text : {"", "a", ""}) signal.send(text);
    // From here on only the other record listens, so "b" adds nothing to this one.
    all.run.reset();
    signal.send("b");
    EXPECT_EQ(empty.events, "a b ");
    EXPECT_EQ(all.events, "() () () ");

    MutableProperty<int> property;
    // The producer sends the current value first, which is 0 for a new int property.
    Record values(property.producer());
    property.setValue(5);
    EXPECT_EQ(values.events, "0 5 ");
    // Unlike identityProducer, this brings no value to the observer, only the error of a cancelled
    // context.
    EXPECT_EQ(Record(Signals::identitySignal(1)).events, "context canceled ");
}

TEST(SignalsTest, AnObserverGetsOneEventAfterTheOther) {
    const MutableProperty<int> property;
    std::string events;
    auto run = property.producer().start([&](const StreamEvent<int>& event) {
        events += "<" + text(**event);
        // The new value is delivered after the observer has returned; nested delivery would give
        // "<0<1".
        if (**event == 0) property.setValue(1);                                 // in the midst of its first event
        // The observer waits for this thread, so setValue must leave the event for later delivery.
        // If it waited for the observer, both would be stuck.
        if (**event == 1) std::thread([&] { property.setValue(2); }).join();    // which must not wait for it
        events += ">";
    });
    EXPECT_EQ(events, "<0><1><2>");
}

TEST(SignalsTest, ThousandsOfStreamsWaitForTheirTurn) {
    const Signal<int> outer, first;
    int count = 0;
    auto streams = flatMap(outer.stream(), FlattenStrategy::concat,
                           [&](int n) { return n == 0 ? first.stream() : Signals::identityProducer(n); });
    auto run = streams.start([&](const StreamEvent<int>& event) { count += !Signals::isEnd<int>(event); });
    // The 0 starts a stream that does not end yet, and the 100,000 others queue up behind it.
    for (int i = 0; i <= 100'000; ++i) outer.send(i);
    EXPECT_EQ(count, 0);
    // One end releases all of them in a row. Starting each from within the end of the one before
    // would need a stack 100,000 calls deep.
    first.send(std::nullopt);
    EXPECT_EQ(count, 100'000);
}

TEST(SignalsTest, EventsInTheLog) {
    std::string lines;
    auto proxy = std::make_shared<KRDDLogProxy>(frameworkLogFiles("group", platform::Bundle::main()),
                                                [&](LogFlag, const std::string& line) { lines += line + "\n"; });
    const KRLogger logger(BundleUtils::framework("Test"), proxy, LogLevel::off, LogLevel::debug);
    logger.error("begin"); // comes after its first lines
    lines.clear();
    Signal<int> signal;
    {
        Record usual(logResults(signal.stream(), "a", logger));
        Record quiet(logResults(signal.stream(), "b", logger, LogLevel::off));
        // logValues writes values but not the failure, so "c" has one line in the log while "a"
        // has two.
        Record raised(logValues(signal.stream(), "c", logger, LogLevel::info));
        signal.send(5);
        signal.send(platform::fail(broken));
        EXPECT_EQ(usual.events, "5 broken ");
    }
    logger.error("end");
    // Values appear at the level given, or at debug without one, while a failure is logged as an
    // error. The record with LogLevel::off leaves no line, not even for the failure.
    EXPECT_EQ(lines, "[Test] [Debug] > [a] value 5\n[Test] [Info] > [c] value 5\n[Test] [Error] > [a] failed broken\n"
                     "[Test] [Error] > end\n");
}
