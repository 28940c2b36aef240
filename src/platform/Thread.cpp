#include "platform/Thread.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <pthread.h>
#include <utility>
#include <vector>

namespace platform {

namespace {

struct Left {
    std::thread thread;
    bool hasEnded = false; // but for its last few instructions
};

struct State {
    std::mutex mutex;
    std::condition_variable ended;
    std::vector<Left> left;

    /// With the lock held.
    std::vector<std::thread> takeEnded() {
        std::vector<std::thread> threads;
        std::erase_if(left, [&](Left& each) {
            if (each.hasEnded) threads.push_back(std::move(each.thread));
            return each.hasEnded;
        });
        return threads;
    }
};

State& state() {
    static auto& state = *new State; // outlives every thread
    return state;
}

void tellEnd() {
    State& all = state();
    std::lock_guard guard(all.mutex);
    for (Left& each : all.left)
        if (each.thread.get_id() == std::this_thread::get_id()) each.hasEnded = true;
    all.ended.notify_all();
}

} // namespace

std::thread startThread(const std::string& name, std::function<void()> body) {
    return std::thread([name = name.substr(0, 15), body = std::move(body)]() mutable {
        ::pthread_setname_np(::pthread_self(), name.c_str());
        std::exchange(body, nullptr)(); // what the body holds is released here, not by the joining thread
        tellEnd();
    });
}

void joinOrLeave(std::thread thread) {
    State& all = state();
    std::vector<std::thread> joinable;
    {
        std::lock_guard guard(all.mutex);
        joinable = all.takeEnded();
        if (thread.get_id() == std::this_thread::get_id())
            all.left.push_back({std::move(thread)});
        else if (thread.joinable())
            joinable.push_back(std::move(thread));
    }
    for (std::thread& t : joinable) t.join();
}

void joinThoseLeft(std::chrono::milliseconds limit) {
    State& all = state();
    std::unique_lock lock(all.mutex);
    all.ended.wait_for(lock, limit, [&] { return std::ranges::all_of(all.left, &Left::hasEnded); });
    std::vector<std::thread> ended = all.takeEnded();
    lock.unlock();
    for (std::thread& t : ended) t.join();
}

} // namespace platform
