/*
 * Joins the settings of a prompt with hyphens in a fixed order, so a change in either the order or
 * a raw name changes the text.
 */
#include "KRModels/features/ABTestConfig.h"

#include <fmt/format.h>

namespace kestovane {

std::string RatingPromptABTestConfig::configHash() const {
    return fmt::format("{}-{}-{}-{}", region.value_or("default"), coding::rawValue(triggerEvent), triggerEventCount,
                       triggerEventDelay);
}

// Untouched defaults give "default-prompt_link-successful_connection-50-60-14".
std::string ReviewPromptABTestConfig::configHash() const {
    return fmt::format("{}-{}-{}-{}-{}-{}", region.value_or("default"), coding::rawValue(promptType),
                       coding::rawValue(triggerEvent), triggerEventCount, repeatAfterSuccessDelay,
                       repeatAfterFailDelay);
}

} // namespace kestovane
