/*
 * Checks the JSON form of the messages and responses exchanged with the tunnel providers and the
 * plug-in. Each row names a message type through a function pointer, and one loop reads its text,
 * writes it again and compares. The rows fix the exact spelling of the output, so a change to a
 * case name, a key or the handling of surplus keys shows up here.
 */
#include "KRModels/connection/DNSProxyTunnelProviderMessage.h"
#include "KRModels/connection/KRVPNAppPlugInCommunication.h"
#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace KRVPNAppPlugInCommunication;

namespace {

// Reading and writing in one step, with the type hidden behind a common signature so that
// different messages fit in one table.
template <class Message>
std::string again(const std::string& text) {
    auto message = coding::fromJson<Message>(text);
    return message ? coding::toJson(*message) : "refused";
}

// A tunnel message needs exactly one known case: none or two are refused, while an unknown key
// such as "later" is dropped. A null optional value is left out when written. The plug-in types
// are more lenient: with two cases interfaceStatistic wins over transportStatistic, and
// transportStatistic over badMessageData. The winner must still be readable, so an incomplete
// interfaceStatistic is refused instead of falling back to badMessageData.
const struct {
    std::string (*again)(const std::string&);
    std::string text;
    // Rows may leave this out; "refused" stands for a text that could not be read.
    std::string result = {}; // the text itself, when empty
} messages[] = {
    {again<TunnelProviderMessage>, R"({"getAuthStatus":{}})"},
    {again<TunnelProviderMessage>, R"({"disablePQSCallback":{}})"},
    {again<TunnelProviderMessage>, R"({"currentNetworkTrustStatusChanged":{}})"},
    {again<TunnelProviderMessage>, R"({"enableWebContentBlocker":{"_0":-9223372036854775808}})"},
    {again<TunnelProviderMessage>, R"({"enableWebContentBlocker":{"_0":12,"filterApiAddress":null}})",
     R"({"enableWebContentBlocker":{"_0":12}})"},
    {again<TunnelProviderMessage>, R"({"enableWebContentBlocker":{"filterApiAddress":"a"}})", "refused"},
    {again<TunnelProviderMessage>, R"({"getServerIp":{"a":1},"later":2})", R"({"getServerIp":{}})"},
    {again<TunnelProviderMessage>, R"({"getServerIp":null})", "refused"},
    {again<TunnelProviderMessage>, R"({"getAuthStatus":{},"getServerIp":{}})", "refused"},
    {again<TunnelProviderMessage>, "{}", "refused"},
    {again<TunnelProviderMessageResponse>, R"("authFail")"},
    {again<TunnelProviderMessageResponse>, R"("authfail")", "refused"},

    {again<DNSProxyTunnelProviderMessage>, R"({"saveCredentials":{"_0":{"username":"u","password":"p"}}})"},
    {again<DNSProxyTunnelProviderMessage>, R"({"updateWebContentBlockerCategories":{"_0":0}})"},
    {again<DNSProxyTunnelProviderMessage>, R"({"saveCredentials":{"_0":{}}})", "refused"},
    {again<DNSProxyTunnelProviderMessage>, R"({"getServerIp":{}})", "refused"},

    {again<MessageToPlugIn>, R"({"transportStatistic":null})"},
    {again<MessageToPlugIn>, R"({"transportStatistic":null,"interfaceStatistic":5})", R"({"interfaceStatistic":null})"},
    {again<MessageToPlugIn>, "{}", "refused"},
    {again<ResponseFromPlugIn>, R"({"interfaceStatistic":{"bytesSent":1,"bytesReceived":2}})"},
    {again<ResponseFromPlugIn>,
     R"({"transportStatistic":{"bytesSent":1,"bytesReceived":2,"packetsSent":3,"packetsReceived":4}})"},
    {again<ResponseFromPlugIn>, R"({"interfaceStatistic":null})"},
    {again<ResponseFromPlugIn>, R"({"badMessageData":"AP8="})"},
    {again<ResponseFromPlugIn>, R"({"badMessageData":"AP8=","transportStatistic":null})",
     R"({"transportStatistic":null})"},
    {again<ResponseFromPlugIn>, R"({"badMessageData":"AP8=","interfaceStatistic":{"bytesSent":1}})", "refused"},
    {again<ResponseFromPlugIn>, "{}", "refused"},
};

} // namespace

TEST(ConnectionMessagesTest, TravelAsJson) {
    for (const auto& [again, text, result] : messages) EXPECT_EQ(again(text), result.empty() ? text : result) << text;
}
