/*
 * A control client sends its requests to a peer server, which either records and handles them or
 * gives the answer that a test has set beforehand. The tests compare the recorded requests word
 * for word, and follow how the client turns answers into rekey times or errors. Connect() gets a
 * virtual clock with a fixed date, so the expected times are exact numbers.
 */
#include "engine/vpn-client/control/Client.h"

#include "clock/VirtualClock.h"
#include "engine/log/Logger.h"
#include "peer/Peer.h"

#include <gmock/gmock.h>

using namespace engine::control;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class ClientTest : public testing::Test {
protected:
    void SetUp() override {
        auto started = peer::Peer::start();
        if (!started) GTEST_SKIP() << "NOT TESTED: " << started.error().text();
        server = std::move(*started);
    }

    std::shared_ptr<Client> client(TransportType transport = TransportType::tcp17000) {
        return *Client::NewClient(transport, server->hostname(), server->address(), 10, [this](int descriptor) {
            // Counts the connections that present a real descriptor. It is atomic because the hook
            // may run on another thread than the test.
            hooked += descriptor >= 0;
            return false;
        });
    }
    Result<SessionServerMessage> connect(Client& client, const platform::Bytes& curveKey = {1, 2}) {
        return client.Connect(Context(clock), "user", "password", 4, 1424, curveKey, platform::Bytes{3},
                              engine::crypto::Algorithm::chaCha20Poly1305);
    }
    void answer(std::string body, std::optional<int> status = {}) {
        peer::Faults faults;
        // A body without a status goes out with 200, so only its content can make the request
        // fail.
        faults.status = status.value_or(200);
        faults.body = body;
        server->faults.set(faults);
    }

    std::unique_ptr<peer::Peer> server;
    platform::VirtualClock clock{{1'800'000'000}};
    std::atomic<int> hooked = 0;
};

} // namespace

TEST_F(ClientTest, SendsTheBodiesThatServersExpect) {
    answer("{}");
    auto control = client(TransportType::tcp443);
    ASSERT_TRUE(connect(*control));
    ASSERT_TRUE(control->Rekey(Context(), "user", "password", "id", platform::Bytes{1, 2}, platform::Bytes{3}));
    ASSERT_TRUE(control->Reconnect(Context(), "id", "user", "password"));
    ASSERT_TRUE(control->Disconnect("id", "user", "password"));
    ASSERT_TRUE(control->Check());

    std::vector<std::string> bodies;
    for (const auto& received : server->requests.all()) {
        EXPECT_EQ(received.listener, "TCP 443");
        EXPECT_EQ(received.request.host, server->hostname());
        EXPECT_TRUE(received.request.close);
        EXPECT_THAT(received.offeredProtocols, ElementsAre("h2", "http/1.1", "tellun/1"));
        bodies.push_back(received.request.method + received.request.url.path + received.body());
    }
    // The bodies are compared as text, so the order of the fields counts too: session_id comes
    // first in a rekey and last in a disconnect. The keys are in base64, {1, 2} as "AQI=" and {3}
    // as "Aw==". The 4 from connect() fills both transport counts.
    EXPECT_THAT(
        bodies,
        ElementsAre(
            R"(POST/connect{"username":"user","password":"password","curve_key":"AQI=","kem_key":"Aw==",)"
            R"("link_mtu":1424,"encryption_algorithm":1,"encrypt_transport_count":4,)"
            R"("decrypt_transport_count":4,"tun_reader_count":1,"udp_reader_count":1,"expected_multistream":1})",
            R"(POST/rekey{"session_id":"id","username":"user","password":"password","curve_key":"AQI=",)"
            R"("kem_key":"Aw==","link_mtu":0,"encrypt_transport_count":0,"decrypt_transport_count":0,)"
            R"("tun_reader_count":0,"udp_reader_count":0})",
            R"(POST/update{"session_id":"id","username":"user","password":"password"})",
            R"(POST/disconnect{"username":"user","password":"password","session_id":"id"})", "GET/check"));
    // Five requests need five connections, since each one asks the server to close.
    EXPECT_EQ(hooked, 5);
}

TEST_F(ClientTest, TakesTheRekeyTimesFromEachAnswer) {
    auto control = client();
    EXPECT_EQ(control->NextRekeyTime(), 0);
    const std::int64_t now = 1'800'000'000, tenYears = 315'360'000;
    struct {
        const char* body;
        std::int64_t next, deadline;
    } cases[] = {
        {R"({"rekey_interval_seconds":100,"rekey_grace_period":30})", now + 100, now + 130},
        {R"({"rekey_interval_seconds":100,"rekey_grace_period":0})", now + 100, now + 160},
        {R"({"rekey_interval_seconds":0,"rekey_grace_period":-1,"foreign":null})", now, now + 60},
        {R"({"rekey_interval_seconds":9223372036854775807,"rekey_grace_period":9223372036854775807})", now + tenYears,
         now + 2 * tenYears},
    };
    for (const auto& c : cases) {
        answer(c.body);
        ASSERT_TRUE(connect(*control));
        EXPECT_EQ(control->NextRekeyTime(), c.next) << c.body;
        EXPECT_EQ(control->RekeyDeadline(), c.deadline) << c.body;
    }

    answer(R"({"rekey_interval_seconds":5)");
    EXPECT_THAT(connect(*control).error().text(), testing::StartsWith("unmarshal: "));
    // An answer that can't be parsed changes nothing, so the time from the last row still stands.
    EXPECT_EQ(control->NextRekeyTime(), now + tenYears);
}

TEST_F(ClientTest, OnlyStatus200IsSuccess) {
    // 201 is a success in HTTP, but not for this client.
    answer("{}", 201);
    auto control = client();
    EXPECT_EQ(connect(*control).error().text(), "unexpected status code 201");
    EXPECT_EQ(control->Check().error().text(), "unexpected status code 201");
    // Without faults the server handles the request itself and answers 404 for a session it
    // doesn't know.
    server->faults.set({});
    EXPECT_EQ(control->Reconnect(Context(), "unknown", "user", "password").error().text(),
              "unexpected status code 404");
}

TEST_F(ClientTest, SaysGoodbyeAfterARequestThatWasCutShort) {
    for (const TransportType transport : engine::vpn_models::allTransports) {
        const auto control = client(transport);
        const Context ended;
        // The context has ended before the request starts, yet the same client must remain usable.
        ended.cancel();
        EXPECT_FALSE(control->Reconnect(ended, "id", "user", "password"));
        // 404 is the good outcome: it shows that the goodbye reached the server, which has no
        // session "id". A broken connection would give another text.
        EXPECT_EQ(control->Disconnect("id", "user", "password").error().text(), "unexpected status code 404");
    }
}
