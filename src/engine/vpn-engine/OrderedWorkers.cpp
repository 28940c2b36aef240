#include "engine/vpn-engine/OrderedWorkers.h"

#include <system_error>

namespace engine::vpn_engine {

void OrderedWorkers::start(const std::string& name, int count, const std::function<void()>& body) {
    // A worker that waits for packets without it would never hear of the end.
    if (context_.descriptor() < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
    for (int i = 0; i < count; ++i) tasks_.emplace_back(name, context_, [body](const platform::Context&) { body(); });
}

void OrderedWorkers::stop() {
    context_.cancel();
    tasks_.clear();
}

} // namespace engine::vpn_engine
