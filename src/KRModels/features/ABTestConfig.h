#pragma once
// The parameters that some remote experiments carry besides their variant.

#include "coding/Enum.h"

#include <cstdint>
#include <variant>

namespace kestovane {

struct AppRatingABTestConfig {
    bool skipGatePrompt = false;
    std::int64_t gatePromptStarCount = 0;
    bool skipCoreDelay = false;
    CODING_RECORD(AppRatingABTestConfig, skipGatePrompt, gatePromptStarCount, skipCoreDelay)
};

struct ConnectionRatingABTestConfig {
    std::int64_t duration = 0;
    std::int64_t frequency = 0;
    CODING_RECORD(ConnectionRatingABTestConfig, duration, frequency)
};

struct LanguageRemovalABTestConfig {
    std::optional<std::vector<std::string>> languages;
    CODING_RECORD(LanguageRemovalABTestConfig, languages)
};

struct MtuABTestConfig {
    std::int64_t wireguard = 0;
    std::int64_t openVpn = 0;
    CODING_RECORD_KEYS(MtuABTestConfig, (wireguard, "wireguard_mtu"), (openVpn, "open_vpn_mtu"))
};

// The next three travel as lists; an entry may hold for one region only. Without arguments each is its fallback.

/// Where the card may appear.
CODING_ENUM_NAMES(DedicatedIpPromoPlacement, recommended, advanced, home)

struct DedicatedIpPromoCardABTestConfig {
    std::optional<std::string> region;
    std::vector<DedicatedIpPromoPlacement> placements;
    CODING_RECORD(DedicatedIpPromoCardABTestConfig, region, placements)
    static DedicatedIpPromoCardABTestConfig fallback() { return {}; }
};

/// What counts towards showing a prompt.
CODING_ENUM(RatingPromptTriggerEvent, std::string_view, (successfulLogin, "successful_login"), (appOpen, "app_open"),
            (successfulConnection, "successful_connection"))

struct RatingPromptABTestConfig {
    std::optional<std::string> region;
    RatingPromptTriggerEvent triggerEvent = RatingPromptTriggerEvent::successfulConnection;
    std::int64_t triggerEventCount = 2;
    std::int64_t triggerEventDelay = 90;
    CODING_RECORD(RatingPromptABTestConfig, region, triggerEvent, triggerEventCount, triggerEventDelay)
    static RatingPromptABTestConfig fallback() { return {}; }

    /// All settings as one text, by which they are told apart: "default-successful_connection-2-90".
    std::string configHash() const;
};

CODING_ENUM(ReviewPromptType, std::string_view, (promptLink, "prompt_link"), (promptFullScreen, "prompt_fullScreen"))

struct ReviewPromptABTestConfig {
    std::optional<std::string> region;
    ReviewPromptType promptType = ReviewPromptType::promptLink;
    RatingPromptTriggerEvent triggerEvent = RatingPromptTriggerEvent::successfulConnection;
    std::int64_t triggerEventCount = 50;
    std::int64_t repeatAfterSuccessDelay = 60;
    std::int64_t repeatAfterFailDelay = 14;
    CODING_RECORD(ReviewPromptABTestConfig, region, promptType, triggerEvent, triggerEventCount,
                  repeatAfterSuccessDelay, repeatAfterFailDelay)
    static ReviewPromptABTestConfig fallback() { return {}; }

    std::string configHash() const;
};

/// The configuration of one experiment. Which kind it is follows from the experiment's key.
using ABTestConfig = std::variant<LanguageRemovalABTestConfig, ConnectionRatingABTestConfig, AppRatingABTestConfig,
                                  MtuABTestConfig, std::vector<RatingPromptABTestConfig>,
                                  std::vector<ReviewPromptABTestConfig>, std::vector<DedicatedIpPromoCardABTestConfig>>;

} // namespace kestovane
