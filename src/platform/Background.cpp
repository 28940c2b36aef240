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
    int awaited = 0; // how much of the running work the end of the process waits for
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

void runInBackground(const std::string& name, AtExit atExit, std::function<void(const Context&)> body) {
    State& all = state();
    const int awaited = atExit == AtExit::wait ? 1 : 0;
    {
        std::lock_guard guard(all.mutex);
        all.awaited += awaited;
    }
    // The thread hands itself over when it is done; the next one to end joins it.
    auto self = std::make_shared<std::promise<std::thread>>();
    self->set_value(startThread(name, [&all, awaited, self, body = std::move(body)]() mutable {
        body(all.context);
        body = nullptr;
        joinOrLeave(self->get_future().get());
        std::lock_guard guard(all.mutex);
        all.awaited -= awaited;
        all.ended.notify_all();
    }));
}

bool waitForBackgroundWork(Duration limit) {
    State& all = state();
    std::unique_lock lock(all.mutex);
    return all.ended.wait_for(lock, limit, [&] { return all.awaited == 0; });
}

} // namespace platform
