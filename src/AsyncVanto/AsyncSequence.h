#pragma once
// Elements that arrive over time, read by blocking.

#include "platform/Channel.h"
#include "platform/NotificationCenter.h"
#include "platform/Outcome.h"
#include "platform/Task.h"

#include <cstdint>
#include <variant>

namespace kestovane {

template <class T>
bool hasElement(const std::optional<T>& next) {
    return next.has_value();
}
template <class T>
bool hasElement(const platform::Result<std::optional<T>>& next) {
    return next && *next;
}

/// `next(context)` waits for an element and answers std::optional<T>, or Result<std::optional<T>> where it can
/// fail. Nothing means the end, or that the context has ended. One thread reads at a time.
template <class Sequence>
concept AsyncSequence =
    requires(Sequence& sequence, const platform::Context& context) { hasElement(sequence.next(context)); };

/// A stream that its producer fills without limit. Copies are the same stream; when the last one is released,
/// so is the producer.
///
///     AsyncStream<int> numbers([](auto channel) { return startProducer(channel); });
///     while (auto number = numbers.next(context)) …
template <class T>
class AsyncStream {
public:
    using Buffer = std::shared_ptr<platform::Channel<T>>;

    /// `start(buffer)` returns what keeps the producer going. The producer closes the buffer when it has no more.
    template <std::invocable<const Buffer&> Start>
    explicit AsyncStream(Start&& start, platform::Clock& clock = platform::Clock::system())
        : buffer_(std::make_shared<platform::Channel<T>>(SIZE_MAX, clock)), producer_(start(buffer_)) {}

    std::optional<T> next(const platform::Context& context) const { return buffer_->take(context); }

    /// A stream of what `transform` makes of each element, as it arrives.
    template <class Transform>
    auto map(Transform transform, const platform::Context& parent = platform::Context()) const {
        using Value = std::invoke_result_t<Transform&, T>;
        auto start = [&](auto buffer) {
            auto feed = [=, stream = *this](const platform::Context& context) mutable {
                while (auto element = stream.next(context)) buffer->tryPut(transform(std::move(*element)));
                buffer->close();
            };
            return std::make_shared<platform::Task<>>("map", parent, std::move(feed));
        };
        return AsyncStream<Value>(start, parent.clock());
    }
    /// Tells that elements arrive, not which.
    AsyncStream<std::monostate> mapToVoidStream(const platform::Context& parent = platform::Context()) const {
        return map([](const T&) { return std::monostate(); }, parent);
    }

private:
    Buffer buffer_;
    std::shared_ptr<void> producer_;
};

namespace Notification {

/// The notifications of one name, from now on. The stream never ends by itself.
AsyncStream<platform::Notification> stream(const std::string& name,
                                           platform::NotificationCenter& = platform::NotificationCenter::shared());
/// Only those that carry this object.
template <class Object>
AsyncStream<platform::Notification>
stream(const std::string& name, Object object,
       platform::NotificationCenter& notificationCenter = platform::NotificationCenter::shared()) {
    return AsyncStream<platform::Notification>([&](auto buffer) {
        return notificationCenter.observe(name, [=](const platform::Notification& notification) {
            const Object* own = std::any_cast<Object>(&notification.object);
            if (own && *own == object) buffer->tryPut(notification);
        });
    });
}

} // namespace Notification

namespace AsyncSequences {

/// Reads the sequence on a thread of its own and hands each element to `handler`, one at a time and without
/// waiting for it. The task ends with the sequence, and fails with it; cancelled, it takes no further element.
/// Either way, what had arrived is handled first.
template <AsyncSequence Sequence, class Handler>
platform::Task<> task(Sequence sequence, Handler handler, const platform::Context& parent = platform::Context()) {
    return platform::Task<>("sequence", parent, [=](const platform::Context& context) mutable -> platform::Result<> {
        using Next = decltype(platform::outcomeOf([&] { return sequence.next(context); }));
        platform::Channel<Next> arrived(SIZE_MAX, context.clock());
        // The handler stays on the task's own thread, where it may release the task.
        const platform::Task<> reader("sequence reader", context, [&](const platform::Context& context) {
            for (bool isLast = false; !isLast;) {
                Next next = platform::outcomeOf([&] { return sequence.next(context); });
                if (context.done()) next = std::nullopt;
                isLast = !hasElement(next);
                arrived.tryPut(std::move(next));
            }
        });
        for (;;) {
            Next next = *arrived.take();
            if (!next) return platform::fail(next.error());
            if (!*next) return {};
            handler(std::move(**next));
        }
    });
}

} // namespace AsyncSequences

} // namespace kestovane
