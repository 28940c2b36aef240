#include "platform/Background.h"

#include "platform/Thread.h"

#include <cstdlib>
#include <future>
#include <openssl/crypto.h>

namespace platform {

using namespace std::chrono_literals;

namespace {

struct State {
    std::mutex mutex;
    std::condition_variable ended;
    int running = 0;
    int awaited = 0; // how much of it the end of the process waits for
    Context context;

    bool wait(Duration limit, const int& count) {
        std::unique_lock lock(mutex);
        return ended.wait_for(lock, limit, [&] { return count == 0; });
    }
};

State& state() {
    static State* state = [] {
        // What starts later ends earlier, and a last request needs its encryption.
        ::OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
        std::atexit([] {
            State& all = ::platform::state();
            all.wait(2s, all.awaited);
            all.context.cancel();
            // Libraries end with the process, too: nobody should be using them then.
            if (all.wait(500ms, all.running)) joinThoseLeft(500ms);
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
        ++all.running;
        all.awaited += awaited;
    }
    // Belongs to the thread, and to nobody when the system refuses one.
    std::shared_ptr<void> counted(&all, [&all, awaited](void*) {
        std::lock_guard guard(all.mutex);
        --all.running;
        all.awaited -= awaited;
        all.ended.notify_all();
    });
    // The thread hands itself over when it is done; the next one to end joins it.
    auto self = std::make_shared<std::promise<std::thread>>();
    self->set_value(startThread(name, [&all, counted = std::move(counted), self, body = std::move(body)]() mutable {
        body(all.context);
        body = nullptr;
        joinOrLeave(self->get_future().get());
    }));
}

bool waitForBackgroundWork(Duration limit) { return state().wait(limit, state().awaited); }

} // namespace platform
