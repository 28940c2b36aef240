/*
 * Checks one analytics event in three forms, as JSON, as a dictionary with wire keys and as one
 * with readable keys, then how it is read back from JSON. The last test covers the text that names
 * the VPN protocol. An unset field such as uid is left out of the JSON but keeps its key in the
 * dictionaries.
 */
#include "KRModels/features/GAVpnCustomDimension.h"
#include "KRModels/features/GoogleAnalyticsParameters.h"
#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(GoogleAnalyticsParametersTest, ThreeViewsOfOneEvent) {
    GoogleAnalyticsParameters event{.deviceId = "d", .appLanguage = "en", .appVersion = "5", .osVersion = "14"};
    EXPECT_NE(event.eventId, GoogleAnalyticsParameters().eventId);
    // Replaced because each event gets its own id, which the expected text could not contain.
    event.eventId = "e";
    EXPECT_EQ(coding::toJson(event),
              R"({"eventId":"e","t":"event","cid":"d","cs":"App","cm":"macos","cd2":"en","cd3":"5",)"
              R"("cd4":"14","platform":"macos_direct","v":"1","tid":""})");
    event.tarnwell = "on";
    event.customDimensionDeviceId = "c";

    const auto wire = event.makeDictionary();
    EXPECT_EQ(wire.size(), 67u);
    EXPECT_EQ(wire.at("cd25"), "on");
    EXPECT_EQ(wire.at("cid"), "d");
    EXPECT_EQ(wire.at("uid"), std::nullopt);

    const auto readable = event.makeReadableDictionary();
    EXPECT_EQ(readable.size(), 54u);
    // Taken from customDimensionDeviceId, not from deviceId, which holds d.
    EXPECT_EQ(readable.at("deviceId"), "c");
    EXPECT_EQ(readable.at("remoteUserId"), "");
    EXPECT_EQ(readable.at("tarnwell"), "on");
}

TEST(GoogleAnalyticsParametersTest, ConstantsAreNotRead) {
    // These five keys have to be there; the last check leaves out cd4 and fails. A constant such
    // as t may even have the wrong type, but an optional key such as ec fails the event when its
    // value is neither null nor of the right type.
    const std::string required = R"("eventId":"e","cid":"d","cd2":"en","cd3":"5","cd4":"14")";
    auto event = coding::fromJson<GoogleAnalyticsParameters>("{" + required + R"(,"t":7,"platform":"x","ec":null})");
    ASSERT_TRUE(event) << event.error().text();
    EXPECT_EQ(event->type, "event");
    EXPECT_EQ(event->platform, "macos_direct");
    EXPECT_FALSE(coding::fromJson<GoogleAnalyticsParameters>("{" + required + R"(,"ec":7})"));
    EXPECT_FALSE(coding::fromJson<GoogleAnalyticsParameters>(R"({"eventId":"e","cid":"d","cd2":"en","cd3":"5"})"));
}

TEST(GAVpnCustomDimensionTest, NamesTheProtocol) {
    using enum KRVPNProtocol;
    using enum KRVPNTransportLayer;
    // Where there is no protocol text, the host and address are dropped too, although they are
    // passed in. The name for wireGuard leaves out its transport.
    const struct {
        std::optional<KRVPNProtocol> protocol;
        std::optional<KRVPNTransportLayer> transport;
        bool isAutomatic;
        std::optional<std::string> text;
    } cases[] = {
        {openVPN, udp, true, "openvpnudp#auto"},
        {openVPN, tcp, false, "openvpntcp"},
        {wireGuard, tcp, false, "wireguard®"},
        {ike, {}, true, {}},
        {{}, udp, true, {}},
    };
    for (const auto& [protocol, transport, isAutomatic, text] : cases) {
        const GAVpnCustomDimension dimension(protocol, transport, isAutomatic, "host", "192.0.2.1");
        EXPECT_EQ(dimension.vpnProtocol(), text);
        EXPECT_EQ(dimension.hostname().has_value(), text.has_value());
        EXPECT_EQ(dimension.ipAddress.has_value(), text.has_value());
    }
    EXPECT_EQ(GAVpnCustomDimension(KRSettings::VPN(nullptr), "host", {}).vpnProtocol(), "ikev2#auto");
}
