#include "KRVPNTellunShared/TellunTunnelMessage.h"

#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(TellunTunnelMessageTest, CommandsTravelAsJson) {
    const std::string session =
        coding::toJson(VpnSessionInfo("id", KRVPNProtocol::tellun, TransportProtocol::udp, false, DARESettings{}));
    const std::pair<std::string, std::string> commands[] = {
        {R"({"pause":{"seconds":300}})", "pause(300s)"},
        {R"({"resume":{}})", "resume"},
        {R"({"getStatus":{}})", "getStatus"},
        {R"({"reconnect":{}})", "reconnect"},
        {R"({"setVpnSessionInfo":{"_0":)" + session + "}}", "setVpnSessionInfo"},
        {R"({"getVpnSessionInfo":{}})", "getVpnSessionInfo"},
        {R"({"completeVpnSessionInfo":{}})", "completeVpnSessionInfo"},
        {R"({"dareSettings":{"_0":{"dynamicIpUnit":"location-rotator"}}})", "dareSettings"},
        {R"({"savePasswordRef":{"password":"secret"}})", "savePasswordRef"},
        {R"({"enableWebContentBlocker":{"_0":12,"filterApiAddress":"192.0.2.1"}})",
         "enableWebContentBlocker(12, filterApiAddress: 192.0.2.1)"},
        {R"({"enableWebContentBlocker":{"_0":-1}})", "enableWebContentBlocker(-1, filterApiAddress: nil)"},
        {R"({"disableWebContentBlocker":{}})", "disableWebContentBlocker"},
        {R"({"updateWebContentBlockerCategories":{"_0":12}})", "updateWebContentBlockerCategories(12)"},
        {R"({"saveWebContentBlockerCredentials":{"_0":{"username":"u","password":"p"}}})",
         "saveWebContentBlockerCredentials"},
    };
    for (const auto& [json, text] : commands) {
        auto command = coding::fromJson<TellunTunnelMessage>(json);
        ASSERT_TRUE(command) << json << ": " << command.error().text();
        EXPECT_EQ(coding::toJson(*command), json);
        EXPECT_EQ(description(*command), text);
    }
    for (const char* malformed : {R"({"pause":{}})", R"({"pause":{"seconds":-1}})", R"({"resume":true})",
                                  R"({"setVpnSessionInfo":{}})", R"({"savePasswordRef":{"password":null}})"})
        EXPECT_FALSE(coding::fromJson<TellunTunnelMessage>(malformed)) << malformed;
    EXPECT_EQ(coding::toJson(TellunTunnelMessageError(MessageDecodingError{"why"})),
              R"({"messageDecodingError":{"_0":"why"}})");
}
