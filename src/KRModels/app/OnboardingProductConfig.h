#pragma once
// The onboarding checklists as the application shows them, and what the user has done of them.

#include "KRModels/api/KRAPIOnboardingProduct.h"

namespace kestovane {

struct OnboardingProductTask {
    std::string id;
    OnboardingProductTaskType taskType{};
    bool isMainTask = false;
    std::optional<KRAPIOnboardingTaskConfig> config;
    friend bool operator==(const OnboardingProductTask&, const OnboardingProductTask&) = default;
};

struct OnboardingProductConfig {
    std::string id;
    OnboardingProductType product{};
    OnboardingProductUseCase useCase{};
    std::vector<OnboardingProductTask> tasks;
    bool completed = false;
    bool closable = false;
    bool showable = false;
    std::int64_t iteration = 0;

    static OnboardingProductConfig from(const KRAPIOnboardingProduct&);
};

/// A task that the user has finished. The settings keep a set of them.
struct OnboardingCompletedTask {
    std::string productId;
    OnboardingProductType productType{};
    std::string taskId;
    OnboardingProductTaskType taskType{};
    bool isMainTask = false;
    CODING_RECORD(OnboardingCompletedTask, productId, productType, taskId, taskType, isMainTask)
    friend auto operator<=>(const OnboardingCompletedTask&, const OnboardingCompletedTask&) = default;

    static OnboardingCompletedTask from(const OnboardingProductConfig&, const OnboardingProductTask&);
};

enum class OnboardingProductError { unknownProduct };

/// How the last screen of the VPN's checklist ends.
enum class VPNOnboardingFinalScreenType { connected, notConnected, skipped };

} // namespace kestovane
