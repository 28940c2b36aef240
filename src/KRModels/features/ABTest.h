/*
 * Turns a received experiment record into a typed value without losing a key that the list does
 * not know. Conversion is a template over the four members that the concept asks for, so it is not
 * bound to one record type. The variant is looked up first and can reject the record; the key
 * cannot, since one without a match becomes `unknown` with the received text kept beside it. That
 * text later lets the experiment be named as it was sent.
 */
#pragma once
// Remote experiments as the application knows them.

#include "KRModels/features/ABTestConfig.h"

namespace kestovane {

/// The experiments by the keys that the API sends. `unknown` stands for every other key.
CODING_ENUM(
    ABTestType, std::string_view, (aaTest, "test_12"), (test17, "test_17"), (test20, "test_20"), (test32, "test_32"),
    (test36, "test_36"), (test37, "test_37"), (wgVsIke, "test_39"), (test41, "test_41"), (test28, "test_28"),
    (featureChat, "feature_chat_apple"), (test54, "test_54"), (ipRotator, "feature_rotator"),
    (ipRandomizer, "feature_randomizer"), (test55, "test_55"), (test64, "test_64"),
    (featureDeleteAccount, "feature_delete_account"), (slavaUkraini, "slava_ukraini"),
    (slavaUkrainiAll, "slava_ukraini_all"), (test63, "test_63"), (chatVsEmail_v2, "test_71"), (test85, "test_85"),
    (featureAuthGoogle, "feature_auth_google"), (featureAuthApple, "feature_auth_apple"),
    (featureAuthMicrosoft, "feature_auth_microsoft"), (featureLoginAppleValidation, "feature_login_apple_validation"),
    (featureStartupAppleValidation, "feature_startup_apple_validation"),
    (featureLanguageTooltip, "feature_language_tooltip"), (featureLanguageRemoval, "feature_language_removal"),
    (test97, "test_97"), (featureAccountLinkMultiple, "feature_acc_link_multiple"),
    (featureLocalNetwork, "feature_local_net_apple_v3"), (featureLocalNetworkIpv6, "feature_local_net_apple_ipv6"),
    (featureBlockedPortMode, "feature_blocked_port_mode_apple"), (featureForceObfuscated, "feature_force_obfuscated"),
    (test100, "test_100"), (featureConnectionRating, "feature_connection_rating"),
    (featureWgPeer2ReachabilityMacos, "feature_wg_peer2_reachability_macos"),
    (featureWgPeer2ReachabilityIos, "feature_wg_peer2_reachability_ios"),
    (featureKeyValidation, "feature_key_validation_apple"),
    (featureRemoveWireguardConfigOnIkeAttempt, "feature_remove_wireguard_config_on_ike_attempt"), (test128, "test_128"),
    (test130, "test_130"), (featureBackgroundLogging, "feature_iOS_background_logging"),
    (featureOrvantaIdPhoneKillswitch, "feature_orv_id_phone_killswitch_ios"),
    (featureSyncDedicatedIp, "feature_sync_dedicated_ip"),
    (featureRealtimeEnablingNotification, "feature_realtime_enabling_notification_macos"),
    (featureSegmentationQuestions, "feature_segmentation_questions"), (test111, "test_111"),
    (featureConsentMode, "feature_consent_mode_apple"), (unknown, "unknown"),
    (featureAutoAppUpdates, "feature_auto_app_updates_macos"), (featureSkyvaLine, "feature_skyvaline"),
    (featureTellunProtocol, "feature_tellun_protocol"), (featureTellunAutoProtocol, "feature_tellun_auto_protocol"),
    (featureMultiIp, "feature_multi_ip_macos"), (featureWebContentBlocker, "feature_web_content_blocker_macos"),
    (featureTarnwellAnalytics, "feature_tarnwell_analytics_macos"), (test51, "test_51"),
    (appRatingConfig, "feature_app_rating_macos_with_delay"), (mtuConfig, "mtu_config_macos"),
    (featureIncidentsEndpoint, "feature_incidents_endpoint_macos"))

CODING_ENUM_NAMES(ABTestVariant, a, b, c, d)

/// What an experiment's record offers, whoever holds it.
template <class Record>
concept KRABTestProtocol = requires(const Record& record) {
    { record.test } -> std::convertible_to<std::string>;
    { record.analytics } -> std::convertible_to<bool>;
    { record.variant } -> std::convertible_to<std::string>;
    { record.config } -> std::convertible_to<std::optional<ABTestConfig>>;
};

// There are no setters, so a held experiment changes only when a whole other one is assigned to
// it.
class ABTest {
public:
    /// Nothing when the variant is none of the four.
    template <KRABTestProtocol Record>
    static std::optional<ABTest> from(const Record& record) {
        // A variant such as "e" ends the conversion here, whatever the key is, so callers have to
        // handle an empty result.
        auto variant = coding::fromRaw<ABTestVariant>(record.variant);
        if (!variant) return std::nullopt;
        // Kept as an optional until the end, because "unknown" is itself a listed key: only
        // emptiness shows that nothing matched.
        auto type = coding::fromRaw<ABTestType>(record.test);
        // "test_12" gives `aaTest` and no extra text, while "test_999" gives `unknown` together
        // with "test_999". The configuration is passed on as it stands, so its reader has to look
        // at which alternative it holds.
        return ABTest(type.value_or(ABTestType::unknown), *variant, record.analytics, record.config,
                      type ? std::nullopt : std::optional<std::string>(record.test));
    }
    // Takes the values as given, without the lookups of from(). A text passed along with a listed
    // type is stored, but typeRawValue() ignores it.
    ABTest(ABTestType type, ABTestVariant variant, bool analytics, std::optional<ABTestConfig> config,
           std::optional<std::string> unknownType = {});

    ABTestType type() const { return type_; }
    ABTestVariant variant() const { return variant_; }
    bool analytics() const { return analytics_; }
    // Empty for an experiment that came with no parameters. The reference is valid only as long as
    // this object is.
    const std::optional<ABTestConfig>& config() const { return config_; }

    /// The experiment's key, as it was received.
    std::string typeRawValue() const;
    /// What analytics calls the experiment: "feature_rotator:b".
    std::string analyticsValue() const;

private:
    ABTestType type_;
    ABTestVariant variant_;
    bool analytics_;
    std::optional<ABTestConfig> config_;
    // from() fills it only when the key had no match, and it is read only while the type is
    // `unknown`.
    std::optional<std::string> unknownType_; // the key that is not in the list
};

/// What split tunnelling lets bypass the VPN.
CODING_ENUM_NAMES(TarnwellBypassableType, domain, app)

} // namespace kestovane
