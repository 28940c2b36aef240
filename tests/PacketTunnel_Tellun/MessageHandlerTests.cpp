/*
 * Sends JSON commands to the message handler of the fixture's tunnel and compares the replies, the
 * stored preferences and the state of the scripted engine. A command that can't be read or carried
 * out is answered with an error record, not with silence. Replies arrive as the virtual clock
 * moves, which send takes care of. Some tests use the engine's hook to bring in a second command,
 * or to hold a call, while the engine is at work.
 */
#include "TunnelFixture.h"

#include "coding/Json.h"
#include "platform/store/Keychain.h"

namespace kestovane {

using platform::Bytes;

// send moves the clock and waits, so it belongs on the test's own thread. Inside an engine hook
// use tell, which returns without the reply.
struct MessageHandlerTest : TunnelFixture {
    /// The reply's text; "none" when there was an answer without content.
    std::string send(const std::string& message) {
        clock.advance(10s); // the earlier command has taken effect
        // The callback holds a copy that shares the promise's outcome, so an answer that comes
        // after send has returned touches nothing of this frame.
        platform::Promise<std::string> answer(clock);
        messageHandler->handleAppMessage(Bytes(message.begin(), message.end()),
                                         [answer](const std::optional<Bytes>& reply) {
                                             answer.resolve(reply ? std::string(platform::textOf(*reply)) : "none");
                                         });
        // Also returns when no answer came, so a lost reply shows as NO ANSWER instead of hanging
        // the test.
        clock.advanceUntil([answer] { return answer.isSettled(); });
        return answer.isSettled() ? *answer.wait() : "NO ANSWER";
    }
    /// What the keychain holds under a reply's reference.
    static std::string secretBehind(const std::optional<Bytes>& reference) {
        // front() relies on a successful find having at least one item.
        const auto items = platform::store::Keychain::standard()->find({.persistentReference = reference});
        return items ? std::string(platform::textOf(items->front().value)) : "nothing";
    }
};

TEST_F(MessageHandlerTest, AnswersEachCommand) {
    start();
    // The first getVpnSessionInfo below must answer null, so whatever the store holds after the
    // start is removed.
    preferences->vpnSessionInfo.set(nullptr);
    const std::string session =
        coding::toJson(VpnSessionInfo("id", KRVPNProtocol::tellun, TransportProtocol::udp, false, DARESettings{}));
    const std::string setSession = R"({"setVpnSessionInfo":{"_0":)" + session + "}}";
    // The order matters, as the cases build on each other: resume needs the pause before it, and
    // the session is set before it is read. Completing hands the session out once, so the second
    // completion gets null.
    const std::pair<std::string, std::string> cases[] = {
        {R"({"getStatus":{}})", R"({"isPaused":false})"},
        {R"({"pause":{"seconds":300}})", R"({"isPaused":true})"},
        {R"({"resume":{}})", R"({"isPaused":false})"},
        {R"({"reconnect":{}})", R"({"isPaused":false})"},
        {R"({"getVpnSessionInfo":{}})", "null"},
        {setSession, "none"},
        {R"({"getVpnSessionInfo":{}})", session},
        {R"({"dareSettings":{"_0":{}}})", "none"},
        {R"({"completeVpnSessionInfo":{}})", session},
        {R"({"completeVpnSessionInfo":{}})", "null"},
        {R"({"enableWebContentBlocker":{"_0":12,"filterApiAddress":"192.0.2.7"}})", "none"},
        {R"({"updateWebContentBlockerCategories":{"_0":4}})", "none"},
        {R"({"disableWebContentBlocker":{}})", "none"},
    };
    for (const auto& [command, reply] : cases) EXPECT_EQ(send(command), reply) << command;
    EXPECT_THAT(send(R"({"dance":{}})"), testing::StartsWith(R"({"messageDecodingError":{"_0":")"));
    // The session was completed above, so there is none left that could take the settings.
    EXPECT_THAT(send(R"({"dareSettings":{"_0":{}}})"), testing::StartsWith(R"({"commandFailure":{"_0":"nothing is)"));
    EXPECT_EQ(preferences->webContentBlockerFilterApiIps.get(), std::vector<std::string>{"192.0.2.7"});
    EXPECT_EQ(preferences->webContentBlockerCategories.get(), 4);
    // The next request for network settings is refused, so the pause can't be carried out. The
    // reply passes the system's word on, and the traffic must still be in the tunnel.
    system->failures = 1;
    EXPECT_THAT(send(R"({"pause":{"seconds":300}})"), testing::HasSubstr("it can't be paused: refused"));
    EXPECT_EQ(traffic(), "vpn");
    // Brings about the state of a tunnel that connected before it had a session; setting the
    // session has to start the manager again.
    sdnManager->stop();
    send(setSession);
    EXPECT_TRUE(sdnManager->isRunning) << "the session came after the connection";
}

TEST_F(MessageHandlerTest, WhatTheBlockerCantDoIsAnErrorAndChangesNothing) {
    const std::string enable = R"({"enableWebContentBlocker":{"_0":12,"filterApiAddress":"192.0.2.9"}})";
    const std::string update = R"({"updateWebContentBlockerCategories":{"_0":8}})";
    const auto isFailure = testing::StartsWith(R"({"commandFailure":)");
    preferences->webContentBlockerFilterApiIps.set({"192.0.2.7"});
    EXPECT_THAT(send(enable), isFailure) << "without a connection";
    start();
    EXPECT_THAT(send(update), isFailure) << "while it is off";
    engine.filterCheck = 1;
    EXPECT_THAT(send(enable), isFailure) << "with a silent service";
    EXPECT_FALSE(preferences->isWebContentBlockerEnabled.get());
    EXPECT_EQ(preferences->webContentBlockerFilterApiIps.get(), std::vector<std::string>{"192.0.2.7"});

    engine.filterCheck = 0;
    EXPECT_EQ(send(R"({"enableWebContentBlocker":{"_0":3}})"), "none");
    // The filter is on by now, a state in which VPNClientEnableDNSFilter answers 3. The command
    // must succeed all the same and leave 4 as the mask.
    EXPECT_EQ(send(R"({"enableWebContentBlocker":{"_0":4}})"), "none");
    hasFilterAccount = false;
    for (const auto& command : {enable, update}) EXPECT_THAT(send(command), isFailure) << "without an account";
    hasFilterAccount = true;
    {
        // The block limits the full disk to these three commands. Disabling fails too, and then
        // the filter must stay on in the engine as well as in the preferences, so that the two
        // don't disagree.
        const FullDisk full;
        for (const auto& command : {enable, update, std::string(R"({"disableWebContentBlocker":{}})")})
            EXPECT_THAT(send(command), isFailure) << "on a full disk: " << command;
    }
    EXPECT_TRUE(engine.isFiltering && preferences->isWebContentBlockerEnabled.get());
    EXPECT_EQ(engine.categories, 4);
    EXPECT_EQ(preferences->webContentBlockerCategories.get(), 4);

    send(R"({"pause":{"seconds":300}})");
    // In a pause there is no connection to filter on, so the names go through DNSTunOn; an answer
    // other than 0 leaves isDnsOnly unset.
    engine.dnsTunOn = 2;
    EXPECT_THAT(send(enable), isFailure) << "in a pause";
    engine.dnsTunOn = 0;
    EXPECT_EQ(send(enable), "none");
    EXPECT_EQ(traffic(), "direct, names filtered");
}

TEST_F(MessageHandlerTest, ABlockerThatIsDisabledWhileItsServiceIsAskedStaysOff) {
    start();
    // Puts the disable in the middle of the enable, after it has begun and before the service has
    // answered. An enable that didn't look again after the check would turn the filter on against
    // the later command.
    engine.during = [this](const auto& function) {
        if (function == "check") tell(R"({"disableWebContentBlocker":{}})");
    };
    EXPECT_THAT(send(R"({"enableWebContentBlocker":{"_0":4}})"), testing::StartsWith(R"({"commandFailure":)"));
    // traffic() also moves the clock until the command sent by tell is answered, so the state
    // below is read after both have ended.
    EXPECT_EQ(traffic(), "vpn");
    EXPECT_FALSE(engine.isFiltering || preferences->isWebContentBlockerEnabled.get());
}

TEST_F(MessageHandlerTest, DisablingTheBlockerIsAnsweredWhileTheServerIsSilent) {
    // begun tells that the connect is under way, silence holds it there, and answered marks the
    // reply. They are made without the virtual clock, as this thread blocks on them instead of
    // advancing it.
    const platform::Promise<> begun, silence, answered;
    engine.during = [&](const auto& function) {
        if (function != "connect") return;
        begun.resolve();
        silence.wait();
    };
    manager->startTunnel({}, [](const auto&) {});
    begun.wait();
    const std::string disable = R"({"disableWebContentBlocker":{}})";
    messageHandler->handleAppMessage(Bytes(disable.begin(), disable.end()), [&](const auto&) { answered.resolve(); });
    // The connect is still held here. A disable that had to queue behind it would run into the 10
    // seconds and fail instead of hanging.
    EXPECT_TRUE(answered.wait(platform::Context().withTimeout(10s)));
    // Must be reached even if the wait above failed, hence EXPECT there and not ASSERT: otherwise
    // the connect would stay blocked on promises of a frame that is gone.
    silence.resolve();
    EXPECT_EQ(traffic(), "vpn");
}

TEST_F(MessageHandlerTest, SecretsGoIntoTheKeychain) {
    const auto password = coding::fromJson<PasswordRefResponse>(send(R"({"savePasswordRef":{"password":"p1"}})"));
    EXPECT_EQ(secretBehind(password->passwordRef), "p1");
    const auto account = coding::fromJson<WebContentBlockerAccountRefResponse>(
        send(R"({"saveWebContentBlockerCredentials":{"_0":{"username":"u","password":"p2"}}})"));
    // The value under the reference is the password alone, without the username.
    EXPECT_EQ(secretBehind(account->accountRef), "p2");
}

} // namespace kestovane
