#include "FakeConnection.h"
#include "engine/quic/http3/Transport.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using namespace engine::http3;
using namespace std::chrono_literals;

namespace {

/// Every server that a transport dials, and what they answer.
class Servers {
public:
    enum Answer { Ok, Reject, GoAway, Silence };

    /// For the requests of all connections, in turn; `Ok` once they are used up.
    std::deque<Answer> answers;
    std::atomic<int> dials = 0, requests = 0, closes = 0;
    std::function<Result<>(const platform::Context&)> beforeDial = [](auto&) { return Result<>(); };

    Transport::Settings settings() {
        return {.QUICConfig = engine::quic::Config{},
                .Dial = [this](const platform::Context& context, const std::string& authority, auto& tls,
                               auto&) -> Result<std::shared_ptr<QuicSession>> {
                    ++dials;
                    EXPECT_EQ(authority, "server.example:443");
                    EXPECT_EQ(tls.serverName, "server.example");
                    if (auto ready = beforeDial(context); !ready) return fail(ready.error());
                    return std::make_shared<Session>(*this);
                }};
    }

private:
    class Session final : public QuicSession {
    public:
        explicit Session(Servers& servers) : servers_(servers) {}

        void with(const std::function<void(engine::quic::StreamConnection&)>& body) override {
            std::lock_guard guard(mutex_);
            body(connection_);
        }
        void setApplication(std::weak_ptr<engine::quic::Application> application) override {
            std::lock_guard guard(mutex_);
            application_ = std::move(application);
        }
        void wait(const platform::Context& context, const std::function<bool()>& done) override {
            for (;; std::this_thread::sleep_for(1ms)) {
                std::lock_guard guard(mutex_);
                answerNext();
                if (auto application = application_.lock()) application->Process();
                if (done() || context.done()) return;
            }
        }
        void CloseWithError(engine::quic::ApplicationErrorCode code, const std::string&) override {
            EXPECT_EQ(code, 0U);
            std::lock_guard guard(mutex_);
            if (connection_.closed.empty()) ++servers_.closes;
            connection_.CloseWithError(code, "");
        }

    private:
        void answerNext() {
            const auto& request = connection_.sent(next_);
            if (!request.fin || !connection_.closed.empty()) return;
            std::size_t number = static_cast<std::size_t>(servers_.requests++);
            Answer answer = number < servers_.answers.size() ? servers_.answers[number] : Ok;
            const std::vector<Field> ok{{":status", "200"}, {"length", std::to_string(request.data.size())}};
            if (answer == Ok) connection_.serverSends(next_, headersFrame(ok), true);
            if (answer == Reject) connection_.serverResets(next_, ErrCode::H3_REQUEST_REJECTED);
            if (answer == GoAway) {
                connection_.serverSends(next_, headersFrame(ok), true);
                connection_.serverSends(3, {0, 4, 0, 7, 1, static_cast<std::uint8_t>(next_ + 4)});
            }
            next_ += 4;
        }

        Servers& servers_;
        std::mutex mutex_;
        FakeConnection connection_;
        std::weak_ptr<engine::quic::Application> application_;
        engine::quic::StreamID next_ = 0;
    };
};

Request post(platform::Context context = platform::Context()) {
    Request request;
    request.method = "POST";
    request.url = *platform::http::Url::parse("https://server.example/connect");
    request.body = Bytes(100);
    request.context = std::move(context);
    return request;
}

} // namespace

TEST(HTTP3Transport, OneConnectionForAllRequests) {
    Servers servers;
    Transport transport(servers.settings());
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { EXPECT_TRUE(transport.roundTrip(post())); });
    threads.clear();
    EXPECT_EQ(servers.dials, 1);

    transport.closeIdleConnections();
    EXPECT_EQ(servers.closes, 1);
    EXPECT_TRUE(transport.roundTrip(post()));
    EXPECT_EQ(servers.dials, 2);
    transport.Close();
    EXPECT_EQ(servers.closes, 2);
    EXPECT_EQ(transport.roundTrip(post()).error().text(), "http3: transport is closed");
}

TEST(HTTP3Transport, UnansweredRequestsAreSentOnceMore) {
    Servers servers;
    servers.answers = {Servers::Reject, Servers::Ok, Servers::Reject, Servers::Reject, Servers::GoAway};
    Transport transport(servers.settings());
    auto response = transport.roundTrip(post());
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_GT(std::stoi(response->headers.get("Length")), 100); // with its body
    EXPECT_EQ(servers.dials, 2);

    EXPECT_EQ(transport.roundTrip(post()).error().text(), "H3_REQUEST_REJECTED");
    EXPECT_EQ(servers.dials, 3);

    EXPECT_TRUE(transport.roundTrip(post()));
    EXPECT_TRUE(transport.roundTrip(post())); // the server had said that this one goes elsewhere
    EXPECT_EQ(servers.dials, 4);
}

TEST(HTTP3Transport, CancelledRequestsKeepNothingBusy) {
    Servers servers;
    servers.answers = {Servers::Silence};
    Transport transport(servers.settings());
    platform::Context context;
    auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(transport.roundTrip(post(context.withTimeout(20ms))).error().is(platform::ErrDeadlineExceeded));
    transport.closeIdleConnections();
    EXPECT_EQ(servers.closes, 1);

    // A cancelled dial fails those who wait for it too; nobody dials for them.
    servers.beforeDial = [](const platform::Context& scope) -> Result<> {
        scope.sleep(10s);
        return fail(*scope.error());
    };
    EXPECT_TRUE(transport.roundTrip(post(context.withTimeout(20ms))).error().is(platform::ErrDeadlineExceeded));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    servers.beforeDial = [](auto&) { return fail("no route"); };
    EXPECT_TRUE(transport.roundTrip(post()).error().is(platform::ErrDeadlineExceeded)); // told once more
    EXPECT_EQ(transport.roundTrip(post()).error().text(), "no route");
    EXPECT_EQ(servers.dials, 3);
}

TEST(HTTP3Transport, RefusesWhatItCannotSend) {
    Servers servers;
    Transport transport(servers.settings());
    auto refused = [&](auto change) {
        Request request = post();
        change(request);
        return transport.roundTrip(request).error().text();
    };
    EXPECT_EQ(refused([](Request& r) { r.url.scheme = "http"; }), "http3: unsupported protocol scheme: http");
    EXPECT_EQ(refused([](Request& r) { r.url.host = ""; }), "http3: no Host in request URL");
    EXPECT_EQ(refused([](Request& r) { r.method = "A B"; }), "http3: invalid method \"A B\"");
    EXPECT_EQ(refused([](Request& r) { r.headers.add("a b", ""); }), "http3: invalid http header field name \"a b\"");
    EXPECT_EQ(refused([](Request& r) { r.headers.add("A", "\n"); }),
              "http3: invalid http header field value \"\\n\" for key A");
    EXPECT_EQ(transport.RoundTripOpt(post(), {.OnlyCachedConn = true}).error().text(),
              "http3: no cached connection was available");

    auto settings = servers.settings();
    settings.QUICConfig->Versions = {engine::quic::Version::V1, engine::quic::Version::V2};
    EXPECT_EQ(Transport(settings).roundTrip(post()).error().text(),
              "can only use a single QUIC version for dialing a HTTP/3 connection");
    EXPECT_EQ(servers.dials, 0);
}

TEST(HTTP3Transport, AddressesToDial) {
    const std::pair<const char*, const char*> cases[] = {
        {"a.example", "a.example:443"},
        {"a.example:8443", "a.example:8443"},
        {"bücher.example", "xn--bcher-kva.example:443"},
        {"::1", "[::1]:443"},
        {"[::1]", "[::1]:443"},
        {"[::1]:8443", "[::1]:8443"},
    };
    for (auto [host, address] : cases) EXPECT_EQ(authorityAddr(host), address);
}
