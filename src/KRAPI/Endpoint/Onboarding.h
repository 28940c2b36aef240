#pragma once

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPIOnboardingProduct.h"

namespace kestovane::Endpoint::Onboarding {

/// The checklists of a device, for a group of the experiment when there is one.
Operation<platform::Bytes> getConfiguration(const std::string& deviceId,
                                            const std::optional<std::string>& onboardingABTest);
Operation<> postTasksCompleted(const std::vector<KRAPIOnboardingCompletedTask>& tasks);
Operation<> resetOnboarding(const std::string& deviceId);

} // namespace kestovane::Endpoint::Onboarding
