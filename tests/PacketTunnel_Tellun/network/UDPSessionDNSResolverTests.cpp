/*
 * Drives the resolver without a network: FakeSession stands in for the UDP session, and a virtual
 * clock moves only when a test advances it. A lookup's query appears in the session's `written`
 * channel once the session is viable. The test then plays the other side, ending the write through
 * its completion and handing an answer to the `read` handler. What the lookup comes to is read
 * with wait().
 */
#include "PacketTunnel_Tellun/network/UDPSessionDNSResolver.h"

#include "PacketTunnel_Tellun/dns/Message.h"
#include "Released.h"
#include "clock/VirtualClock.h"
#include "platform/Channel.h"

#include <gtest/gtest.h>

namespace kestovane {

using namespace std::chrono_literals;
using platform::Bytes;

namespace {

/// A session that a test makes viable and answers for.
struct FakeSession : platform::tunnel::UdpSession {
    State state() const override { return isViable() ? State::ready : State::waiting; }
    bool isViable() const override { return viable; }
    bool hasBetterPath() const override { return better != nullptr; }
    std::string path() const override { return "fake"; }
    // Reports the present state once and forgets the observer, so later changes reach the resolver
    // through becomeViable() instead.
    void observeState(std::function<void(State)> observer) override { observer(state()); }
    void observeViable(std::function<void(bool)> observer) override {
        observer(viable);
        // Kept for becomeViable(), which may be called before or after the resolver registers.
        viableObserver.tryPut(observer);
    }
    void observeBetterPath(std::function<void(bool)> observer) override { observer(hasBetterPath()); }
    void setReadHandler(std::function<void(const Bytes&)> handler) override { read = handler; }
    void write(Bytes datagram, std::function<void(const platform::Result<>&)> completion) override {
        written.tryPut({std::move(datagram), std::move(completion)});
    }
    std::shared_ptr<UdpSession> upgraded() override { return better; }
    void cancel() override { isCancelled = true; }

    // Takes the observer out, so it works once for a registration. `viable` is set before the
    // call, because an observer that asks isViable() has to find the same answer that it is given.
    void becomeViable() {
        auto observer = viableObserver.take();
        viable = true;
        (*observer)(true);
    }

    struct Written {
        Bytes datagram;
        std::function<void(const platform::Result<>&)> completion;
        Message message() const { return *Message::deserialize(datagram); }
    };
    // Atomic, as the test's thread and the resolver's may both touch them.
    std::atomic<bool> viable = false, isCancelled = false;
    std::shared_ptr<FakeSession> better;
    std::function<void(const Bytes&)> read;
    platform::Channel<std::function<void(bool)>> viableObserver{1};
    platform::Channel<Written> written{9};
};

// The response repeats no question, so the id is all that can tie it to a query.
Bytes answer(std::uint16_t id, std::vector<ResourceRecord> records) {
    return *Message{.id = id, .type = MessageType::response, .answers = std::move(records)}.serialize();
}

// `clock` is declared before `resolver`, which is given it, and so outlives it. The factory reads
// the member `session` when it is called, not when the fixture is made.
struct UDPSessionDNSResolverTest : testing::Test {
    platform::VirtualClock clock;
    std::shared_ptr<FakeSession> session = std::make_shared<FakeSession>();
    std::shared_ptr<UDPSessionDNSResolver> resolver = std::make_shared<UDPSessionDNSResolver>(
        "10.8.0.1", "53",
        [this](const std::string& host, const std::string& port) {
            EXPECT_EQ(host + ":" + port, "10.8.0.1:53");
            return session;
        },
        KRLogger(platform::Bundle::main()), clock);
};

const HostRecord<IPv4> ipv4{{.name = "a.example."}, *IPv4::fromText("192.0.2.1")};
// An address that resolve() has to leave out: the first test sends both records and expects the
// IPv4 text alone.
const HostRecord<IPv6> ipv6{{.name = "a.example."}, *IPv6::fromText("2001:db8::1")};

TEST_F(UDPSessionDNSResolverTest, AsksWhenTheSessionIsViableAndMatchesAnswers) {
    auto first = resolver->resolve("a.example", 2), second = resolver->resolve("b.example", 2);
    // Settled before looking, so that the zero below does not merely mean that the resolver has
    // yet to run.
    clock.settle();
    EXPECT_EQ(session->written.size(), 0u);
    session->becomeViable();

    auto query = session->written.take();
    EXPECT_EQ(query->message().questions.at(0).name, "a.example.");
    clock.settle();
    EXPECT_EQ(session->written.size(), 0u) << "one at a time";
    // An empty result is a write that succeeded. It lets the next query out, though the first one
    // has no answer yet.
    query->completion({});
    auto next = session->written.take();
    next->completion({});

    const std::uint16_t id = query->message().id, nextId = next->message().id;
    // Three bytes are less than the 12 of a DNS header; such a datagram must neither end a lookup
    // nor stop the reading.
    session->read({1, 2, 3});
    // With ids 5 and 9 this makes 13, which belongs to neither query, so its address must reach
    // nobody.
    session->read(answer(static_cast<std::uint16_t>(id ^ nextId ^ 1), {ipv4}));
    // The second query is answered first, to show that order does not matter. An alias without an
    // address is a successful lookup with an empty list, not an error.
    session->read(answer(nextId, {AliasRecord{{.name = "b.example."}, "c.example."}}));
    session->read(answer(id, {ipv6, ipv4}));
    EXPECT_EQ(second.wait(), std::vector<std::string>());
    EXPECT_EQ(first.wait(), std::vector<std::string>{"192.0.2.1"});
}

// Three ways to fail: no answer in time, a name that cannot be sent, and a refused write.
// `refused` has 60 seconds, so it is still pending when the others have ended.
TEST_F(UDPSessionDNSResolverTest, EveryFailureEndsItsLookupAlone) {
    auto late = resolver->resolve("a.example", 2), refused = resolver->resolve("b.example", 60);
    // One millisecond short of the 2 seconds, then exactly on them. The session is not viable yet,
    // so the time runs from resolve() and not from the sending.
    clock.advance(1999ms);
    EXPECT_FALSE(late.isSettled());
    clock.advance(1ms);
    EXPECT_TRUE(late.wait().error().is(UDPSessionDNSResolverError::queryTimeout));
    // DNS allows 63 bytes in a label and 255 in a name, so 300 letters cannot be serialized.
    EXPECT_TRUE(resolver->resolve(std::string(300, 'a'), 2)
                    .wait()
                    .error()
                    .is(UDPSessionDNSResolverError::errorSerializingDNSMessage));

    session->becomeViable();
    session->written.take()->completion({}); // the late one is still sent
    const platform::Error unreachable("unreachable");
    // The lookup ends with the write's own error. The clock stands still here, so its timeout
    // cannot be what ended it.
    session->written.take()->completion(platform::fail(unreachable));
    EXPECT_TRUE(refused.wait().error().is(unreachable));
}

TEST_F(UDPSessionDNSResolverTest, MovesToABetterPathWithItsQueries) {
    auto addresses = resolver->resolve("a.example", 2);
    auto better = std::make_shared<FakeSession>();
    auto old = std::make_shared<FakeSession>();
    old->better = better;
    session = old;
    // Assigning drops the fixture's resolver while its lookup is pending. That lookup must still
    // settle, and does so as a timeout although no time has passed.
    resolver = std::make_shared<UDPSessionDNSResolver>(
        "", "", [&](auto&...) { return old; }, KRLogger(platform::Bundle::main()), clock);
    EXPECT_TRUE(addresses.wait().error().is(UDPSessionDNSResolverError::queryTimeout)) << "its resolver is gone";

    addresses = resolver->resolve("a.example", 2);
    // `old` never becomes viable, so the query can be written only if the resolver has taken
    // upgraded() and carried the query over.
    better->becomeViable();
    better->read(answer(better->written.take()->message().id, {ipv4}));
    EXPECT_EQ(addresses.wait(), std::vector<std::string>{"192.0.2.1"});
}

TEST_F(UDPSessionDNSResolverTest, IsReleasedFromItsOwnCall) {
    session->becomeViable();
    platform::Promise<> released;
    // The callback drops the test's reference to the resolver while the resolver is still calling
    // it. Releasing comes before resolve(), so the wait below also covers the release.
    resolver->resolve("a.example", 2).then([&](const auto&) {
        resolver.reset();
        released.resolve();
    });
    // An answer without records is enough to settle the lookup and run the callback.
    session->read(answer(session->written.take()->message().id, {}));
    released.wait();
    EXPECT_TRUE(session->isCancelled);
    waitUntilReleased(session);
}

} // namespace

} // namespace kestovane
