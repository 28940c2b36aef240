/*
 * Models a checklist as a product that owns a list of tasks, each with an optional configuration
 * whose variant alternative tells which product it is for. A finished task is reported back by a
 * separate small record that holds identifiers alone. The types carry data and do not check that
 * the parts agree.
 */
#pragma once
// The onboarding checklists as the API sends them.

#include "KRModels/app/OnboardingProductType.h"

#include <variant>

namespace kestovane {

struct KRAPIAntivirusOnboardingConfig {
    bool webProtection = false;
    bool scheduledScan = false;
    bool realTimeProtection = false;
    CODING_RECORD(KRAPIAntivirusOnboardingConfig, webProtection, scheduledScan, realTimeProtection)
};

struct KRAPIVPNOnboardingConfig {
    std::int64_t connectionTimeout = 0;
    CODING_RECORD(KRAPIVPNOnboardingConfig, connectionTimeout)
};

/// The settings that a task comes with, by product.
namespace KRAPIOnboardingTaskConfigCase {
struct Antivirus {
    KRAPIAntivirusOnboardingConfig config;
    // The settings sit under the case name and then the key "_0", the name that Swift's Codable
    // gives an unlabelled associated value. Changing either string changes the JSON.
    CODING_CASE_KEYS(Antivirus, "antivirus", (config, "_0"))
};
struct Vpn {
    KRAPIVPNOnboardingConfig config;
    CODING_CASE_KEYS(Vpn, "vpn", (config, "_0"))
};
} // namespace KRAPIOnboardingTaskConfigCase
using KRAPIOnboardingTaskConfig =
    std::variant<KRAPIOnboardingTaskConfigCase::Antivirus, KRAPIOnboardingTaskConfigCase::Vpn>;

struct KRAPIOnboardingTask {
    std::string id;
    OnboardingProductTaskType task = OnboardingProductTaskType::unknown;
    bool completed = false;
    bool mainTask = false;
    std::optional<KRAPIOnboardingTaskConfig> config;
    CODING_RECORD(KRAPIOnboardingTask, id, task, completed, mainTask, config)
};

struct KRAPIOnboardingProduct {
    std::string id;
    OnboardingProductType product = OnboardingProductType::unknown;
    bool closable = false;
    // Separate from the completed flag of the tasks below; nothing here derives one from the
    // other.
    bool completed = false;
    bool showable = false;
    OnboardingProductUseCase useCase = OnboardingProductUseCase::unknown;
    // Free text, unlike the product and use case, which are enumerations with an unknown case.
    std::string knowledgeLevel;
    std::int64_t iteration = 0;
    std::vector<KRAPIOnboardingTask> tasks;
    CODING_RECORD(KRAPIOnboardingProduct, id, product, closable, completed, showable, useCase, knowledgeLevel,
                  iteration, tasks)
};

/// Tells the API of a task that the user has finished.
struct KRAPIOnboardingCompletedTask {
    // Matches KRAPIOnboardingProduct::id, while taskId matches the id of a task in that product's
    // list.
    std::string productId;
    std::string taskId;
    CODING_RECORD(KRAPIOnboardingCompletedTask, productId, taskId)
};

} // namespace kestovane
