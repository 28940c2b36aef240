#include "AsyncVanto/DispatchQueue.h"

#include "AsyncVanto/Atomic.h"

#include <unordered_map>

// No closure is called or released while a table is locked: it may throttle or debounce in its turn.

namespace kestovane {

using platform::Closure;

namespace {

template <class Item>
using Table = Atomic<std::unordered_map<LimitContext, Item, LimitContext::Hash>>;

struct ThrottledCall {
    Closure action;
    Closure onThrottle;
};

struct ThrottleItem {
    platform::Instant end;
    std::weak_ptr<ThrottledCall> latest; // held by the queue that it waits on, and gone with that
};

struct DebounceItem {
    std::uint64_t number = 0;
    platform::WorkItem workItem;
    Closure onDebounce;
};

// The tables are never destroyed: queues may still use them while the process ends.
Table<ThrottleItem>& throttleItems() {
    static auto& items = *new Table<ThrottleItem>;
    return items;
}
Table<DebounceItem>& debounceItems() {
    static auto& items = *new Table<DebounceItem>;
    return items;
}
/// What removes throttle items: one for each label of a queue.
Table<DebounceItem>& cleanUps() {
    static auto& items = *new Table<DebounceItem>;
    return items;
}

void debounce(Table<DebounceItem>& table, const LimitContext& key, platform::Queue& queue,
              DispatchTimeInterval interval, Closure action, Closure onDebounce) {
    static std::atomic<std::uint64_t> lastNumber = 0;
    std::uint64_t number = ++lastNumber;
    auto run = [&table, key, number, action = std::move(action)] {
        auto own = table.modify([&](auto& items) {
            auto found = items.find(key);
            bool isOwn = found != items.end() && found->second.number == number;
            return isOwn ? items.extract(key) : decltype(items.extract(key))();
        });
        if (own) action();
    };
    DebounceItem superseded = table.modify([&](auto& items) {
        DebounceItem item{number, queue.after(interval.duration(), std::move(run)), std::move(onDebounce)};
        return std::exchange(items[key], std::move(item));
    });
    // A released queue has cancelled its work: what the closures refer to may be gone as well.
    const bool isDropped = superseded.workItem.isCancelled();
    superseded.workItem.cancel();
    if (superseded.onDebounce && !isDropped) superseded.onDebounce();
}

LimitContext keyOf(const std::optional<LimitContext>& context, const platform::Queue& queue) {
    return context ? *context : LimitContext(queue.label());
}

} // namespace

void throttle(platform::Queue& queue, DispatchTimeInterval interval, Closure action,
              std::optional<LimitContext> context, Closure onThrottle) {
    LimitContext key = keyOf(context, queue);
    const auto call = std::make_shared<ThrottledCall>(std::move(action), std::move(onThrottle));
    ThrottledCall superseded;
    bool isFirst = false; // of a burst: the action runs now
    platform::Duration delay{};
    throttleItems().modify([&](auto& items) {
        const auto now = queue.clock().now();
        isFirst = !items.contains(key);
        ThrottleItem& current = items[key];
        if (isFirst || current.end <= now) current = {queue.clock().after(interval.duration()), {}};
        if (isFirst) return;
        if (const auto latest = current.latest.lock()) superseded = std::exchange(*latest, {});
        current.latest = call;
        delay = current.end - now;
    });
    if (isFirst) {
        queue.async(std::move(call->action));
    } else {
        queue.after(delay, [call] {
            Closure trailing = throttleItems().withValue([&](auto&) { return std::exchange(call->action, {}); });
            if (trailing) trailing(); // else it was superseded
        });
    }
    if (superseded.onThrottle) superseded.onThrottle();
    debounce(cleanUps(), queue.label(), queue, interval * 10,
             [key] { throttleItems().modify([&](auto& items) { return items.extract(key); }); }, {});
}

void debounce(platform::Queue& queue, DispatchTimeInterval interval, Closure action,
              std::optional<LimitContext> context, Closure onDebounce) {
    debounce(debounceItems(), keyOf(context, queue), queue, interval, std::move(action), std::move(onDebounce));
}

} // namespace kestovane
