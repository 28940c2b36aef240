/*
 * Runs the workers on one shared context and cancels it before clearing the tasks, as that waits
 * for bodies which end only then.
 */
#include "engine/vpn-engine/OrderedWorkers.h"

namespace engine::vpn_engine {

void OrderedWorkers::start(const std::string& name, int count, const std::function<void()>& body) {
    context_.requireDescriptor();
    for (int i = 0; i < count; ++i) tasks_.emplace_back(name, context_, [body](const platform::Context&) { body(); });
}

void OrderedWorkers::stop() {
    context_.cancel();
    tasks_.clear();
}

} // namespace engine::vpn_engine
