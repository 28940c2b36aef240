/*
 * Converts the checklists that the API delivers into the application's own form, and a task of
 * such a checklist into the record of its completion.
 */
#include "KRModels/app/OnboardingProductConfig.h"

namespace kestovane {

OnboardingProductConfig OnboardingProductConfig::from(const KRAPIOnboardingProduct& product) {
    OnboardingProductConfig config{.id = product.id,
                                   .product = product.product,
                                   .useCase = product.useCase,
                                   .completed = product.completed,
                                   .closable = product.closable,
                                   .showable = product.showable,
                                   .iteration = product.iteration};
    // `tasks` starts out empty above and is filled here in the order of the API.
    for (const KRAPIOnboardingTask& task : product.tasks)
        config.tasks.push_back({task.id, task.task, task.mainTask, task.config});
    return config;
}

OnboardingCompletedTask OnboardingCompletedTask::from(const OnboardingProductConfig& product,
                                                      const OnboardingProductTask& task) {
    // Takes the identifiers and types of both, so the record can be read without the checklist;
    // the task's `config` is left out.
    return {product.id, product.product, task.id, task.taskType, task.isMainTask};
}

} // namespace kestovane
