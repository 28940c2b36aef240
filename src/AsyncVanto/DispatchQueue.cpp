#include "AsyncVanto/DispatchQueue.h"

#include "AsyncVanto/Atomic.h"

#include <unordered_map>

// No closure is called or released while a table is locked: it may throttle or debounce in its turn.

namespace kestovane {

using platform::Closure;

namespace {

template <class Item>
using Table = Atomic<std::unordered_map<LimitContext, Item, LimitContext::Hash>>;

struct ThrottleItem {
    platform::Instant end;
    Closure action;
    Closure onThrottle;
};

struct DebounceItem {
    std::uint64_t number = 0;
    platform::WorkItem workItem;
    Closure onDebounce;
};

// The tables are never destroyed: queues may still use them while the process ends.
Table<std::shared_ptr<ThrottleItem>>& throttleItems() {
    static auto& items = *new Table<std::shared_ptr<ThrottleItem>>;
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
    superseded.workItem.cancel();
    if (superseded.onDebounce) superseded.onDebounce();
}

LimitContext keyOf(const std::optional<LimitContext>& context, const platform::Queue& queue) {
    return context ? *context : LimitContext(queue.label());
}

} // namespace

void throttle(platform::Queue& queue, DispatchTimeInterval interval, Closure action,
              std::optional<LimitContext> context, Closure onThrottle) {
    LimitContext key = keyOf(context, queue);
    std::shared_ptr<ThrottleItem> before, opened;
    throttleItems().modify([&](auto& items) {
        std::shared_ptr<ThrottleItem>& current = items[key];
        before = current;
        bool isOpen = current && current->end > queue.clock().now();
        if (!isOpen) current = opened = std::make_shared<ThrottleItem>(queue.clock().after(interval.duration()));
        if (before) { // else it is the first call of a burst: the action runs now
            current->action.swap(action);
            current->onThrottle.swap(onThrottle);
        }
    });
    if (opened) {
        if (!before) queue.async(std::move(action));
        queue.after(interval.duration(), [opened] {
            Closure trailing = throttleItems().withValue([&](auto&) { return opened->action; });
            if (trailing) trailing();
        });
    } else if (onThrottle) {
        onThrottle(); // that of the call which this one supersedes
    }
    debounce(cleanUps(), queue.label(), queue, interval * 10,
             [key] { throttleItems().modify([&](auto& items) { return items.extract(key); }); }, {});
}

void debounce(platform::Queue& queue, DispatchTimeInterval interval, Closure action,
              std::optional<LimitContext> context, Closure onDebounce) {
    debounce(debounceItems(), keyOf(context, queue), queue, interval, std::move(action), std::move(onDebounce));
}

} // namespace kestovane
