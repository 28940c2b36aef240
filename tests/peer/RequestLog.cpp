/*
 * Collects requests in order of arrival under one mutex; each new one wakes the threads that wait
 * for a path.
 */
#include "peer/RequestLog.h"

#include <algorithm>

namespace peer {

void RequestLog::add(ReceivedRequest request) {
    std::lock_guard guard(mutex_);
    requests_.push_back(std::move(request));
    added_.notify_all();
}

std::vector<ReceivedRequest> RequestLog::all() const {
    std::lock_guard guard(mutex_);
    return requests_;
}

void RequestLog::clear() {
    std::lock_guard guard(mutex_);
    requests_.clear();
}

platform::Result<ReceivedRequest> RequestLog::waitFor(std::string_view path, const platform::Context& context) const {
    std::unique_lock lock(mutex_);
    auto found = requests_.end();
    // Searches from the start each time, because an add or clear during the wait may have
    // invalidated `found`. The match is copied out while the lock is still held.
    auto search = [&] {
        found = std::find_if(requests_.begin(), requests_.end(),
                             [&](const ReceivedRequest& received) { return received.request.url.path == path; });
        return found != requests_.end();
    };
    if (context.clock().waitUntil(lock, added_, context.deadline(), search)) return *found;
    return platform::fail("no request for " + std::string(path));
}

} // namespace peer
