#include "KRLog/LogWriter.h"

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <mutex>

namespace kestovane {

namespace {

std::atomic<platform::Queue*> running = nullptr;

void finishWriting() {
    struct End {
        std::mutex mutex;
        std::condition_variable condition;
        bool reached = false;
    };
    platform::Queue* queue = running;
    if (!queue) return;
    auto end = std::make_shared<End>(); // shared: the queue may come to it after we gave up
    queue->async([end] {
        std::lock_guard guard(end->mutex);
        end->reached = true;
        end->condition.notify_all();
    });
    std::unique_lock lock(end->mutex);
    end->condition.wait_for(lock, std::chrono::seconds(1), [&] { return end->reached; });
}

// Registered before main() begins, so that it runs after everything that main() left to be destroyed: such
// objects may still log.
[[maybe_unused]] const int registered = std::atexit(finishWriting);

} // namespace

platform::Queue& logWriter() {
    static platform::Queue& queue = [] -> platform::Queue& {
        running = new platform::Queue("com.kestovane.log-writer"); // never destroyed: anybody may log until the end
        return *running;
    }();
    return queue;
}

} // namespace kestovane
