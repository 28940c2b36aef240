#include "platform/Background.h"

#include "platform/Thread.h"

#include <cstdlib>
#include <future>

namespace platform {

using namespace std::chrono_literals;

namespace {

struct State {
    std::mutex mutex;
    std::condition_variable ended;
    int running = 0;
    Context context;
};

State& state() {
    static State* state = [] {
        std::atexit([] {
            waitForBackgroundWork(2s);
            ::platform::state().context.cancel();
        });
        return new State; // never destroyed: its threads may still run while the process ends
    }();
    return *state;
}

} // namespace

void runInBackground(const std::string& name, std::function<void(const Context&)> body) {
    State& all = state();
    {
        std::lock_guard guard(all.mutex);
        ++all.running;
    }
    // The thread hands itself over when it is done; the next one to end joins it.
    auto self = std::make_shared<std::promise<std::thread>>();
    self->set_value(startThread(name, [&all, self, body = std::move(body)]() mutable {
        body(all.context);
        body = nullptr;
        joinOrLeave(self->get_future().get());
        std::lock_guard guard(all.mutex);
        --all.running;
        all.ended.notify_all();
    }));
}

bool waitForBackgroundWork(Duration limit) {
    State& all = state();
    std::unique_lock lock(all.mutex);
    return all.ended.wait_for(lock, limit, [&] { return all.running == 0; });
}

} // namespace platform
