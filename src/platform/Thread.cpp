#include "platform/Thread.h"

#include <mutex>
#include <pthread.h>
#include <utility>
#include <vector>

namespace platform {

std::thread startThread(const std::string& name, std::function<void()> body) {
    return std::thread([name = name.substr(0, 15), body = std::move(body)]() mutable {
        ::pthread_setname_np(::pthread_self(), name.c_str());
        std::exchange(body, nullptr)(); // what the body holds is released here, not by the joining thread
    });
}

void joinOrLeave(std::thread thread) {
    static auto& mutex = *new std::mutex; // outlive every thread
    static auto& leftBehind = *new std::vector<std::thread>;

    std::vector<std::thread> joinable;
    {
        std::lock_guard guard(mutex);
        std::erase_if(leftBehind, [&](std::thread& t) {
            if (t.get_id() == std::this_thread::get_id()) return false;
            joinable.push_back(std::move(t));
            return true;
        });
        if (thread.get_id() == std::this_thread::get_id())
            leftBehind.push_back(std::move(thread));
        else if (thread.joinable())
            joinable.push_back(std::move(thread));
    }
    for (std::thread& t : joinable) t.join();
}

} // namespace platform
