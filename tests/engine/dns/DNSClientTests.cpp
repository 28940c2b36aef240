/*
 * Checks the DNS client against a local resolver whose replies each test computes in a function.
 * Query hands its result to a callback, and answerTo() turns that into a wait. The tests cover
 * foreign, cut and lost answers, more questions than the client can serve, and its time limits,
 * the default one measured on a virtual clock. The last test uses the plain Client, whose Query
 * blocks and returns the answer itself.
 */
#include "clock/VirtualClock.h"
#include "engine/dns/DNSClient.h"
#include "peer/dns/Resolver.h"
#include "platform/Channel.h"

#include <gmock/gmock.h>
#include <set>

namespace engine::dns {
namespace {

using namespace std::chrono_literals;
using peer::Resolver;
using platform::Context;

Message question(std::string name = "www.example") {
    Message message;
    message.Identifier = 0x4711;
    message.RecursionDesired = true;
    message.Question = {{std::move(name), A::typeCode, 1}};
    return message;
}

std::unique_ptr<Resolver> resolver(Resolver::Answer answer) { return std::move(*Resolver::start(std::move(answer))); }

TEST(DNSClientTest, AcceptsOnlyAddressesWithPorts) {
    EXPECT_TRUE(NewDNSClient({"192.0.2.1:53"}));
    EXPECT_TRUE(NewDNSClient({"[fe80::1%lo]:53"}));
    EXPECT_EQ(NewDNSClient({""}).error().text(), "missing address");
    // A host name would first have to be resolved, and without brackets the port of an IPv6
    // address cannot be told from its last group.
    for (const char* address : {"resolver.example:53", "192.0.2.1", "::1:53"})
        EXPECT_THAT(NewDNSClient({address}).error().text(), testing::StartsWith("invalid address: ")) << address;
    auto client = *NewDNSClient({"192.0.2.1:53"});
    EXPECT_FALSE(client->SetAddress("192.0.2.1"));
}

/// Asks, and waits for the answer.
platform::Result<Message> answerTo(const Message& question, DNSClient& client) {
    const platform::Promise<Message> answered;
    // The callback holds its own copy of the promise, which shares its state with the one waited
    // on, so an answer after the 20 s still finds something to settle.
    client.Query(question, [=](const auto& answer) { answered.settle(answer); });
    return answered.wait(Context().withTimeout(20s));
}

TEST(DNSClientTest, AsksOverUdpAndSkipsForeignAnswers) {
    auto server = resolver([](const Resolver::Query& query, const Context&) {
        Message foreign = peer::addressFor(query.message, "192.0.2.66");
        // Turns 0x4711 into 0x4710. The different address would show if this answer were accepted.
        foreign.Identifier ^= 1;
        const Message malformed = question("a..b"); // leaves as an empty datagram
        // The right answer comes last, so the client has to keep listening after two datagrams
        // that it cannot use.
        return std::vector{malformed, foreign, peer::addressFor(query.message)};
    });
    int seen = -1;
    auto client = *NewDNSClient({server->address(), 0, [&](int socket) { return (seen = socket) >= 0; }});
    auto answer = answerTo(question(), *client);
    ASSERT_TRUE(answer) << answer.error().text();
    EXPECT_EQ(std::get<A>(answer->Answer[0]).IPv4, (platform::Bytes{192, 0, 2, 77}));
    EXPECT_GE(seen, 0);
    // Skipping the others must not make the client ask again.
    ASSERT_EQ(server->queries().size(), 1u);
    // The question had no such record; the client adds it to announce how large an answer it can
    // take over UDP.
    EXPECT_EQ(std::get<OPT>(server->queries()[0].message.Additional[0]).UDPSize(), 65'535);
}

TEST(DNSClientTest, RepeatsACutAnswerOverTcpWithinTheSameTime) {
    std::atomic<bool> silentOverTcp = false;
    auto server = resolver([&](const Resolver::Query& query, const Context&) -> std::vector<Message> {
        Message answer = NewResponse(query.message);
        answer.Truncated = !query.overTcp;
        if (query.overTcp && silentOverTcp) return {};
        // With its name shortened to a pointer each record takes 22 bytes, so 2900 make about
        // 63,800. That stays below the 65,535 that the length before a DNS message over TCP can
        // express.
        if (query.overTcp) // longer than one read
            for (int i = 0; i < 2900; ++i) answer.Answer.push_back(TXT{{"www.example", 1, 5}, {"some text"}});
        return {answer};
    });
    auto client = *NewDNSClient({server->address(), 1});
    auto answer = answerTo(question(), *client);
    ASSERT_TRUE(answer) << answer.error().text();
    EXPECT_EQ(answer->Answer.size(), 2900u);
    // One query over UDP and one over TCP.
    EXPECT_EQ(server->queries().size(), 2u);

    // The one second covers both attempts: the TCP one gets what UDP has left of it, not a limit
    // of its own.
    silentOverTcp = true;
    EXPECT_EQ(answerTo(question(), *client).error().text(), "query: context deadline exceeded");
}

// One answer in ten is missing, as over a bad radio link.
TEST(DNSClientTest, LostAnswersHoldUpNobody) {
    std::atomic<int> asked = 0;
    auto server = resolver([&](const Resolver::Query& query, const Context&) {
        return ++asked % 10 == 0 ? std::vector<Message>() : std::vector{peer::addressFor(query.message)};
    });
    auto client = *NewDNSClient({server->address()});
    constexpr int questions = 1'280; // many more than there are sockets
    // Room for one result of each question, so tryPut does not lose any.
    platform::Channel<bool> answers(questions);
    const auto start = platform::Clock::system().now();
    for (int i = 0; i < questions; ++i)
        client->Query(question(), [&](const auto& answer) { answers.tryPut(answer.has_value()); });
    // Every question must succeed in the end, so one whose answer is lost has to be asked again.
    for (int i = 0; i < questions; ++i) EXPECT_EQ(answers.take(Context().withTimeout(20s)), true);
    // At least 128 answers are missing, yet the whole batch has to be done within this time.
    EXPECT_LT(platform::Clock::system().now() - start, 8s);
}

TEST(DNSClientTest, OfTooManyQuestionsEachEndsOnce) {
    auto server = resolver([](auto&, auto&) { return std::vector<Message>(); });
    constexpr int questions = 20'000;
    // Twice the room needed, so that a question ending twice could leave its number twice; the
    // numbers taken below would then not all be different.
    platform::Channel<int> ended(2 * questions);
    auto client = *NewDNSClient({server->address(), 1});
    for (int i = 0; i < questions; ++i) client->Query(question(), [&, i](const auto&) { ended.tryPut(i); });
    std::set<int> different;
    // A missing result becomes -1, which the last check would find.
    for (int i = 0; i < questions; ++i) different.insert(ended.take(Context().withTimeout(20s)).value_or(-1));
    EXPECT_EQ(different.size(), std::size_t{questions});
    EXPECT_FALSE(different.contains(-1));
}

TEST(DNSClientTest, TellsWhatWentWrong) {
    std::unique_ptr<Resolver> silent = resolver([](auto&, auto&) { return std::vector<Message>(); });
    platform::VirtualClock clock;
    auto client = *NewDNSClient({silent->address()}, clock);
    const platform::Promise<Message> late;
    client->Query(question(), [=](const auto& answer) { late.settle(answer); });
    // Time moves only through advance(), so the default limit can be pinned to the millisecond:
    // open after 4999 ms, over after 5000.
    clock.advance(4999ms);
    EXPECT_FALSE(late.isSettled());
    clock.advance(1ms);
    EXPECT_EQ(late.wait().error().text(), "query: context deadline exceeded");

    // The empty label between the dots cannot be packed. This error needs no step of the clock, as
    // nothing is sent.
    EXPECT_EQ(answerTo(question("a..b"), *client).error().text(), "query: no room to pack message");
    // A callback that returns false refuses the new socket, and the question fails before it is
    // asked.
    auto refused = *NewDNSClient({silent->address(), 1, [](int) { return false; }});
    EXPECT_EQ(answerTo(question(), *refused).error().text(), "dial: new conn callback failed");
}

TEST(DNSClientTest, SmallBuffersAskForNothingAndTakeNoMore) {
    auto server = resolver([](const Resolver::Query& query, const Context&) {
        Message answer = NewResponse(query.message);
        // Sixty A records take at least 60 * 16 = 960 bytes, more than this client's buffer holds,
        // while a single one fits.
        answer.Answer.resize(query.message.Question[0].Name == "long" ? 60 : 1,
                             peer::addressFor(query.message).Answer[0]);
        return std::vector{answer};
    });
    const Client client{.Network = "tcp", .Address = server->address(), .QueryTimeout = 5};
    EXPECT_TRUE(client.Query(question(), Context()));
    // Unlike the client above, this one adds no record announcing a larger size, since it could
    // not take a larger answer.
    EXPECT_TRUE(server->queries()[0].message.Additional.empty());
    EXPECT_EQ(client.Query(question("long"), Context()).error().text(), "provided buffer is too small");
}

} // namespace
} // namespace engine::dns
