#include "VantoDI/DI.h"

#include "platform/TypeName.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

namespace kestovane {

namespace {

struct State {
    std::recursive_mutex mutex;
    std::unique_ptr<Container> container;
};

State& state() {
    static auto* state = new State; // services live as long as the process
    return *state;
}

[[noreturn]] void stopProcess(const std::string& message) {
    std::fprintf(stderr, "%s\n", message.c_str());
    std::abort();
}

} // namespace

std::any Container::find(const Key& key, const std::any& argument) {
    auto found = entries_.find(key);
    if (found == entries_.end()) return {};
    Registration registration = found->second;
    Entry& entry = *registration.entry;
    if (entry.instance.has_value()) return registration.as(entry.instance);
    if (entry.observed)
        if (std::any instance = entry.observed(); instance.has_value()) return registration.as(instance);

    ++depth_;
    std::any instance = entry.make(*this, argument);
    if (entry.lifetime == Lifetime::container || entry.lifetime == Lifetime::graph) entry.instance = instance;
    if (entry.lifetime == Lifetime::graph) graph_.push_back(registration.entry);
    if (entry.lifetime == Lifetime::weak) entry.observed = entry.observe(instance);
    if (entry.made) entry.made(*this, instance);
    if (--depth_ == 0)
        for (const auto& shared : std::exchange(graph_, {})) shared->instance.reset();
    return registration.as(instance);
}

void Container::stop(const std::type_info& type) { stopProcess("DI: cannot resolve " + platform::typeName(type)); }

void DI::initialize(const std::vector<std::shared_ptr<Assembly>>& assemblies) {
    std::unique_ptr<Container> former; // released without the lock: its services may wait for threads that resolve
    std::lock_guard guard(state().mutex);
    auto container = std::make_unique<Container>();
    for (const auto& assembly : assemblies) assembly->assemble(*container);
    for (const auto& assembly : assemblies) assembly->loaded(*container);
    former = std::exchange(state().container, std::move(container));
}

void DI::applyAssembly(Assembly& assembly) {
    Container former; // keeps what the assembly replaces, for the same reason
    std::lock_guard guard(state().mutex);
    if (!state().container) return;
    former = *state().container;
    assembly.assemble(*state().container);
    assembly.loaded(*state().container);
}

std::shared_ptr<void> DI::take() {
    state().mutex.lock();
    return {&state(), [](State* state) { state->mutex.unlock(); }};
}

Container& DI::current() {
    if (!state().container) stopProcess("DI: Assembler not initialized");
    return *state().container;
}

} // namespace kestovane
