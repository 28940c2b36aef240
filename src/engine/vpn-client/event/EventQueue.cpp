#include "engine/vpn-client/event/EventQueue.h"

namespace engine::event {

void EventQueue::SetHook(Hook hook) {
    hook_.store(std::make_shared<const Hook>(std::move(hook)));
    std::call_once(started_, [this] {
        drain_ = platform::Task<>("engine events", [this](const platform::Context& context) { drain(context); });
    });
}

void EventQueue::Notify(Code code, std::string text) {
    if (hook_.load()) queue_.tryPut({code, std::move(text)});
}

void EventQueue::drain(const platform::Context& context) {
    while (auto event = queue_.take(context)) {
        if (auto hook = hook_.load(); hook && *hook) (*hook)(event->code, event->data);
    }
}

static EventQueue& processQueue() {
    static auto* queue = new EventQueue; // serves until the process is gone
    return *queue;
}

void SetHook(Hook hook) { processQueue().SetHook(std::move(hook)); }
void Notify(Code code, std::string text) { processQueue().Notify(code, std::move(text)); }

} // namespace engine::event
