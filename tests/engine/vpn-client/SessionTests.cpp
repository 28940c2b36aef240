/*
 * A client session runs here against a peer server, from opening over fallback and rekey to the
 * goodbye. Open() returns the key that a TunnelEnd uses to exchange sealed packets with the
 * server, and a RekeyWorker replaces that key through a callback while it reports events. Worker
 * tests move a virtual clock and then wait for the events, so they need no real minutes. The
 * server's settings must be in place before a session opens. The fixture gathers the log and the
 * keys, and searches the log for secrets once background work has ended.
 */
#include "clock/VirtualClock.h"
#include "coding/Text.h"
#include "engine/log/Logger.h"
#include "engine/vpn-client/RekeyWorker.h"
#include "engine/vpn-client/event/EventQueue.h"
#include "engine/vpn-engine/crypto/Receive.h"
#include "engine/vpn-engine/crypto/Send.h"
#include "peer/Peer.h"
#include "peer/PeerProcess.h"
#include "platform/Background.h"
#include "platform/Dial.h"

#include <gmock/gmock.h>
#include <set>

using namespace engine;
using namespace engine::vpn_client;
using namespace std::chrono_literals;
using engine::event::Code;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

const std::string password = "a password that no log line may have";

/// Keeps every line of the engine's log, debug lines included.
class LogKeeper final : public log::Handler, public std::enable_shared_from_this<LogKeeper> {
public:
    bool Enabled(const Context&, log::Level) const override { return true; }
    Result<> Handle(const Context&, const log::Record& record) override {
        // The engine may log from background threads while a test reads the lines.
        std::lock_guard guard(mutex_);
        lines_ += record.message + "\n";
        return {};
    }
    std::string Identifier() const override { return "test"; }
    // Derived loggers share this object, so their lines land in the same text. shared_from_this()
    // needs an object that a shared_ptr owns, which is why the fixture uses make_shared.
    std::shared_ptr<Handler> WithAttrs(const log::Attributes&) override { return shared_from_this(); }
    std::shared_ptr<Handler> WithGroup(const std::string&) override { return shared_from_this(); }

    std::string lines() const {
        std::lock_guard guard(mutex_);
        return lines_;
    }

private:
    mutable std::mutex mutex_;
    std::string lines_;
};

// Collects the events that the engine reports through its hook, possibly from another thread. The
// hook holds a pointer to this object, so the destructor puts an empty one in its place before the
// members go.
class EventKeeper {
public:
    EventKeeper() {
        event::SetHook([this](Code code, const std::string& text) {
            std::lock_guard guard(mutex_);
            events_.emplace_back(code, text);
            added_.notify_all();
        });
    }
    ~EventKeeper() {
        event::SetHook([](Code, const std::string&) {});
    }
    /// The next `count` events; fewer when they don't come.
    std::vector<Code> next(std::size_t count) {
        std::unique_lock lock(mutex_);
        // The limit is 10 seconds of real time, whatever the virtual clock says.
        added_.wait_for(lock, 10s, [&] { return events_.size() >= count; });
        std::vector<Code> codes;
        for (const auto& [code, text] : events_) codes.push_back(code);
        if (!events_.empty()) lastText = events_.back().second;
        // Everything that has arrived is handed over and removed, even beyond `count`, so a
        // surplus event makes the caller's ElementsAre fail and doesn't leak into the next check.
        // Read lastText only after this call.
        events_.clear();
        return codes;
    }
    std::string lastText;

private:
    std::mutex mutex_;
    std::condition_variable added_;
    std::vector<std::pair<Code, std::string>> events_;
};

/// The client's end of the data plane.
class TunnelEnd {
public:
    TunnelEnd(const std::string& address, std::uint32_t port)
        : socket_(*platform::dialUdp(*platform::SocketAddress::from(address, static_cast<std::uint16_t>(port)), {})) {}

    void setKey(const SecretBytes& key) {
        // Both directions change under one lock, so a thread that seals meanwhile uses either the
        // old key or the new one.
        std::lock_guard guard(mutex_);
        send_ = *crypto::Send::NewSend(crypto::Algorithm::aegis256X2, false, key);
        receive_ = *crypto::Receive::NewReceive(crypto::Algorithm::aegis256X2, false, key);
    }
    /// Seals a packet with this content and notes its nonce.
    platform::Bytes seal(std::string_view content) {
        // These 20 fixed bytes stand before the content, and echo() cuts the same number off the
        // opened packet. Change both together.
        platform::Bytes packet{0x45, 0, 0, 0, 0, 0, 0, 0, 64, 253, 0, 0, 10, 8, 0, 2, 10, 8, 0, 1};
        packet.insert(packet.end(), content.begin(), content.end());
        std::lock_guard guard(mutex_);
        platform::Bytes datagram(packet.size() + send_->overhead());
        send_->Encrypt(datagram, packet);
        // The nonce is the first 32 bytes of the datagram. A set drops duplicates while sealed_
        // counts each packet: three packets with one repeated nonce give two entries against a
        // count of three, and everyNonceWasNew() is false.
        nonces_.emplace(datagram.begin(), datagram.begin() + 32);
        ++sealed_;
        return datagram;
    }
    /// The content that the server sends back; "" when no datagram comes that opens.
    std::string echo(std::string_view content) {
        platform::Bytes datagram = seal(content);
        Context context = Context().withTimeout(10s);
        if (!platform::send(socket_, datagram, context)) return "";
        // The reply overwrites the sent datagram, so there is room for a reply of the same size.
        // The lock isn't held while waiting, which lets setKey() and seal() go on.
        auto size = platform::receive(socket_, datagram, context);
        if (!size) return "";
        std::lock_guard guard(mutex_);
        auto opened = receive_->Decrypt(std::span(datagram).first(*size));
        return opened ? std::string(platform::textOf(opened->subspan(20))) : "";
    }
    // Takes no lock, so call it when no other thread seals.
    bool everyNonceWasNew() const { return nonces_.size() == sealed_; }

private:
    platform::Descriptor socket_;
    std::mutex mutex_;
    std::shared_ptr<crypto::Send> send_;
    std::shared_ptr<crypto::Receive> receive_;
    std::set<platform::Bytes> nonces_;
    std::size_t sealed_ = 0;
};

Options optionsFor(const std::string& address, TransportType transport) {
    Options options;
    options.Dynamic.Username = "user";
    options.Dynamic.Password = password;
    options.Dynamic.ServerHostname = "vpn.tellun.example";
    options.Dynamic.ServerAddress = address;
    options.Dynamic.Transport = transport;
    // A test that wants to see one transport alone has to switch this off.
    options.Dynamic.EnableControlTransportFallback = true;
    return options;
}

class SessionTest : public testing::Test {
protected:
    void SetUp() override {
        auto started = peer::Peer::start();
        // A skip leaves the server null, and GoogleTest still calls TearDown, which must therefore
        // not use the server.
        if (!started) GTEST_SKIP() << "NOT TESTED: " << started.error().text();
        server = std::move(*started);
        ASSERT_TRUE(server->sessionSettings.change(R"({"accounts":{"user":")" + password + R"("}})"));
        options = optionsFor(server->address(), TransportType::tcp17000);
        log::Logger logger;
        ASSERT_TRUE(logger.Construct());
        // The handler is in place before a test opens its session, so the lines of the very first
        // request are searched too.
        logger.AddHandler(logLines);
        logger.SetAsDefault();
    }
    void TearDown() override {
        // Late lines of background work have to be in the log before it is searched.
        platform::waitForBackgroundWork(10s);
        std::string lines = logLines->lines();
        EXPECT_EQ(lines.find(password), lines.npos);
        for (const SecretBytes& key : keys)
            for (const std::string& text : {coding::base64(key), coding::base64Url(key), coding::hex(key)})
                EXPECT_EQ(lines.find(text), lines.npos);
    }

    SecretBytes open() {
        Result<SecretBytes> key = session.Open(Context(clock), options);
        // ASSERT macros need a function that returns nothing, so a failure is noted here and the
        // test goes on with an empty key.
        if (!key) ADD_FAILURE() << key.error().text();
        keys.push_back(key.value_or(SecretBytes()));
        return keys.back();
    }
    void spoil(void (*change)(peer::Faults&)) {
        // Starts from fresh faults, so each call replaces the earlier ones and doesn't add to
        // them.
        peer::Faults faults;
        change(faults);
        server->faults.set(faults);
    }

    std::shared_ptr<LogKeeper> logLines = std::make_shared<LogKeeper>();
    platform::VirtualClock clock{platform::Clock::system().date()};
    std::unique_ptr<peer::Peer> server;
    Options options;
    sessionManager session;
    std::vector<SecretBytes> keys;
};

} // namespace

TEST(SessionProcessTest, ClientAndServerOpenEachOthersDatagrams) {
    auto server = peer::PeerProcess::start();
    if (!server) GTEST_SKIP() << "NOT TESTED: " << server.error().text();
    ASSERT_EQ((*server)->command(R"(sessions {"accounts":{"user":")" + password + R"("}})"), "ok");
    sessionManager session;
    // Round one opens over TCP 17000 and round two over TCP 443. That makes the condition below
    // true in round three, which closes port 17000, asks for it all the same and has to end up on
    // TCP 443.
    for (TransportType transport : {TransportType::tcp17000, TransportType::tcp443, TransportType::tcp17000}) {
        if (session.AvailableTransport() == TransportType::tcp443) { // the last round falls back
            ASSERT_EQ((*server)->command("close TCP 17000"), "ok");
        }
        auto key = session.Open(Context(), optionsFor((*server)->address(), transport));
        ASSERT_TRUE(key) << key.error().text();
        TunnelEnd tunnel((*server)->address(), session.Current()->TunData.PeerPorts.at(0));
        tunnel.setKey(*key);
        EXPECT_EQ(tunnel.echo("a packet"), "a packet");
        ASSERT_EQ((*server)->command("forget"), "ok"); // the next session has the same address
    }
    EXPECT_EQ(session.AvailableTransport(), TransportType::tcp443);
    // The attempt on the closed port never became a request, so three rounds leave exactly three.
    EXPECT_EQ((*server)->command("requests"), "ok /connect /connect /connect");
}

TEST(TunnelCapacityTest, LeavesRoomForWhatADatagramAdds) {
    DynamicOptions none, jumbo;
    jumbo.LinkMTU = 9000;
    // 1424 is 1500 less 76, and the 1400 below loses the same 76 bytes. An unset MTU and 9000 give
    // the same result, so linkMTU() limits large values to 1500. With chaCha20Poly1305 the loss is
    // 56 bytes.
    EXPECT_EQ(tunnelCapacity(none.linkMTU(), crypto::Algorithm::aegis256X2), 1424);
    EXPECT_EQ(tunnelCapacity(jumbo.linkMTU(), crypto::Algorithm::aegis256X2), 1424);
    EXPECT_EQ(tunnelCapacity(1400, crypto::Algorithm::aegis256X2), 1324);
    EXPECT_EQ(tunnelCapacity(1500, crypto::Algorithm::chaCha20Poly1305), 1444);
}

TEST_F(SessionTest, NamesEveryTransportThatFailed) {
    options.Dynamic.Transport = TransportType::tcp443;
    spoil([](peer::Faults& f) { f.status = 503; });
    auto failed = session.Open(Context(), options);
    ASSERT_FALSE(failed);
    std::vector<std::string> lines;
    std::istringstream text(failed.error().text());
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    // The requested transport comes first and the others follow, one line for each.
    EXPECT_THAT(lines, ElementsAre("TCP 443: connect: unexpected status code 503",
                                   "TCP 17000: connect: unexpected status code 503",
                                   "QUIC 443: connect: unexpected status code 503"));
    EXPECT_FALSE(session.Started());

    // Without fallback, `any` stands for a single attempt over TCP 17000.
    options.Dynamic.Transport = TransportType::any;
    options.Dynamic.EnableControlTransportFallback = false;
    EXPECT_EQ(session.Open(Context(), options).error().text(), "TCP 17000: connect: unexpected status code 503");
}

TEST_F(SessionTest, FallsBackToQUICWhenTCPIsBlocked) {
    for (TransportType blocked : {TransportType::tcp17000, TransportType::tcp443})
        ASSERT_TRUE(server->listen(blocked, false));
    auto key = session.Open(Context(), options);
    ASSERT_TRUE(key) << key.error().text();
    EXPECT_EQ(session.AvailableTransport(), TransportType::quic443);
    // The calls from here on name no transport; they must keep to the one that Open() found.
    EXPECT_TRUE(session.Reconnect(Context()));
    key = session.Rekey(Context());
    ASSERT_TRUE(key) << key.error().text();
    // Both ends compute the new key, and only equal keys can open each other's packets.
    EXPECT_EQ(server->sessions.all().at(0).key, *key);
    session.Disconnect();
    // The goodbye may reach the server after Disconnect() has returned.
    auto goodbye = server->requests.waitFor("/disconnect", Context().withTimeout(10s));
    ASSERT_TRUE(goodbye);
    EXPECT_EQ(goodbye->protocol, "HTTP/3");
}

TEST_F(SessionTest, CancellingEndsAnOpenAtOnce) {
    for (auto change :
         {+[](peer::Faults& f) { f.silent = true; }, +[](peer::Faults& f) { f.silentHandshake = true; }}) {
        spoil(change);
        platform::Duration fastest = 1h; // a busy machine may be slow once
        // Up to five attempts, and the fastest one counts. The loop ends with the first that takes
        // less than 100 ms.
        for (int attempt = 0; attempt < 5 && fastest >= 100ms; ++attempt) {
            Context context;
            platform::Task<SecretBytes> opening("open", [&](const Context&) { return session.Open(context, options); });
            // Open() must still be hanging after 100 ms, or the cancel below would prove nothing.
            EXPECT_FALSE(opening.promise().wait(Context().withTimeout(100ms)));
            auto start = std::chrono::steady_clock::now();
            context.cancel();
            EXPECT_TRUE(opening.wait().error().is(platform::ErrCanceled));
            fastest = std::min<platform::Duration>(fastest, std::chrono::steady_clock::now() - start);
        }
        EXPECT_LT(fastest, 100ms);
    }
}

TEST_F(SessionTest, LaterRequestsCarryTheIdentifierOfTheLastRekey) {
    EXPECT_EQ(session.Reconnect(Context()).error().text(), "no session credentials");
    open();
    std::string first = session.Credentials()->sessionID;
    auto key = session.Rekey(Context(clock));
    ASSERT_TRUE(key) << key.error().text();
    // A rekey gives the session a new identifier, and the goodbye must carry that one.
    std::string second = session.Credentials()->sessionID;
    EXPECT_NE(first, second);
    EXPECT_EQ(server->sessions.all().at(0).key, *key);
    EXPECT_TRUE(session.Reconnect(Context()));
    session.Disconnect();
    auto goodbye = server->requests.waitFor("/disconnect", Context().withTimeout(10s));
    ASSERT_TRUE(goodbye);
    EXPECT_THAT(goodbye->body(), testing::HasSubstr(second));
    // Disconnect() leaves the session marked as started.
    EXPECT_TRUE(session.Started());
}

class RekeyTest : public SessionTest {
protected:
    /// Opens a session with these times, and a tunnel with its key.
    void begin(const std::string& times) {
        // The order matters: the session gets its times from the server when it opens, and the
        // worker's callback needs a tunnel that already exists.
        ASSERT_TRUE(server->sessionSettings.change(times));
        SecretBytes key = open();
        tunnel.emplace(server->address(), session.Current()->TunData.PeerPorts.at(0));
        tunnel->setKey(key);
        worker.emplace(Context(clock), RekeyTarget{session, updateMux, state, [this](const SecretBytes& fresh) {
                                                       // Noted before the device can fail, so the log is
                                                       // searched for a key that was never used as well.
                                                       keys.push_back(fresh);
                                                       if (deviceFails) return Result<>(platform::fail("no device"));
                                                       tunnel->setKey(fresh);
                                                       return Result<>();
                                                   }});
        // Takes the start event out of the queue, so tests see only what their own clock steps
        // cause.
        ASSERT_THAT(events.next(1), ElementsAre(Code::rekeyProcessStarted));
    }
    void TearDown() override {
        if (worker) {
            // The worker has to end before the base class walks through `keys`, which its callback
            // appends to. Exactly one event may come, so a test can't leave others unread. The
            // worker is empty when the test was skipped.
            worker.reset();
            EXPECT_THAT(events.next(1), ElementsAre(Code::rekeyProcessFinished));
        }
        SessionTest::TearDown();
    }

    EventKeeper events;
    std::mutex updateMux;
    std::atomic<State> state = State::connected;
    std::atomic<bool> deviceFails = false;
    std::optional<TunnelEnd> tunnel;
    std::optional<RekeyWorker> worker; // ends first
};

TEST_F(RekeyTest, RenewsTheKeyUnderTraffic) {
    begin(R"({"rekeyIntervalSeconds":0,"rekeyGracePeriod":120})");
    EXPECT_EQ(tunnel->echo("before"), "before");
    // Packets are sealed but not sent; the point is that the key changes between two of them.
    platform::Task<> traffic("traffic", [&](const Context& context) {
        while (!context.done()) tunnel->seal("x");
    });
    clock.advance(60s);
    EXPECT_THAT(events.next(2), ElementsAre(Code::rekeyInitiated, Code::rekeySuccess));
    EXPECT_EQ(state, State::connected);
    // Drops the sealing task before the nonces are compared.
    traffic = {};
    EXPECT_TRUE(tunnel->everyNonceWasNew());
    EXPECT_EQ(tunnel->echo("after"), "after");
}

// With a key for 61 seconds and looks once a minute, every second one would come when the key has expired.
TEST_F(RekeyTest, RenewsBeforeItIsTooLate) {
    begin(R"({"rekeyIntervalSeconds":61,"rekeyGracePeriod":0})");
    for (int minute = 0; minute < 3; ++minute) {
        // At 60 s the key has one second left, and the next look at 120 s would be too late. The
        // worker must renew ahead of time, and again in each following minute.
        clock.advance(60s);
        EXPECT_THAT(events.next(2), ElementsAre(Code::rekeyInitiated, Code::rekeySuccess));
    }
}

TEST_F(RekeyTest, MissedWindowAsksForANewSession) {
    begin(R"({"rekeyIntervalSeconds":0,"rekeyGracePeriod":0})");
    // One step carries the clock past the time for a renewal. No rekeyInitiated may appear, since
    // the worker must not send a request for an expired session.
    clock.advance(120s);
    EXPECT_THAT(events.next(2), ElementsAre(Code::sessionExpiredNeedReconnect, Code::sessionExpiredNeedReconnect));
}

TEST_F(RekeyTest, RefusedRequestIsTriedAgainBeforeTheSessionExpires) {
    begin(R"({"rekeyIntervalSeconds":0,"rekeyGracePeriod":120})");
    spoil([](peer::Faults& f) { f.status = 500; });
    clock.advance(60s);
    EXPECT_THAT(events.next(2), ElementsAre(Code::rekeyInitiated, Code::rekeyFailure));
    EXPECT_EQ(events.lastText, "rekey: unexpected status code 500");
    EXPECT_EQ(state, State::connected);
    server->faults.set({});
    // The next try comes after 15 s and not after a full minute: 60 + 15 = 75 s, well before the
    // 120 s of the grace period.
    clock.advance(15s);
    EXPECT_THAT(events.next(2), ElementsAre(Code::rekeyInitiated, Code::rekeySuccess));
}

// The server has gone over to the new key by then.
TEST_F(RekeyTest, FailureAfterTheServersAnswerAsksForANewSession) {
    // The long grace period rules out an expiry by time, so only the failure itself can be the
    // reason for a new session.
    begin(R"({"rekeyIntervalSeconds":0,"rekeyGracePeriod":3000})");
    deviceFails = true;
    clock.advance(60s);
    EXPECT_THAT(events.next(2), ElementsAre(Code::rekeyInitiated, Code::rekeyFailure));
    EXPECT_EQ(events.lastText, "no device");
    clock.advance(15s);
    EXPECT_THAT(events.next(1), ElementsAre(Code::sessionExpiredNeedReconnect));

    // The running worker takes up the new session, as it refers to the same session object.
    open();
    spoil([](peer::Faults& f) { f.shortCipherText = true; });
    // 60 + 15 + 45 = 120 s, the second full minute. This time the exchange fails before the
    // callback gets a key, so deviceFails plays no part.
    clock.advance(45s);
    EXPECT_THAT(events.next(2), ElementsAre(Code::rekeyInitiated, Code::rekeyFailure));
    EXPECT_THAT(events.lastText, StartsWith("finish exchange: get kem: "));
    clock.advance(15s);
    EXPECT_THAT(events.next(1), ElementsAre(Code::sessionExpiredNeedReconnect));
}
