/*
 * Wraps a stream in another that logs its events and hands them on unchanged to the observer.
 * Nothing is logged until an observer starts the wrapper, and each start also starts the source
 * stream. `logEvents` does the work for a plain logger, and the three functions after it only
 * choose the kinds of event, while `log` writes to the diagnostic log by flags. The call site is
 * passed down through the wrappers, so that entries point to the caller rather than to this
 * header.
 */
#pragma once
// The events of a stream in the log, on their way to whoever observes it:
//
//     logErrors(clusters, "clusters", coreLogger(), LogLevel::warning)

#include "KRLog/DiagLog.h"
#include "KRLog/KRLogger.h"
#include "KRModels/AppFoundation/Signals.h"

#include <set>

namespace kestovane::Signals {

/// `terminated` follows each of the three ends, and `disposed` the end or the observer's own.
CODING_ENUM_NAMES(StreamEventKind, starting, started, value, completed, failed, interrupted, terminated, disposed)

/// "[identifier] value 5"; without a level, one that befits the event.
void logStreamEvent(StreamEventKind, const std::string& identifier, const std::string& description, const KRLogger&,
                    std::optional<LogLevel>, CallSite);

template <class T>
Stream<T> logEvents(const Stream<T>& stream, std::string identifier, std::set<StreamEventKind> events, KRLogger to,
                    std::optional<LogLevel> level = {}, CallSite site = std::source_location::current()) {
    auto log = [=](StreamEventKind kind, const std::string& description = "") {
        if (events.contains(kind)) logStreamEvent(kind, identifier, description, to, level, site);
    };
    return Stream<T>([=](const StreamObserver<T>& observer) {
        using enum StreamEventKind;
        log(starting);
        // An event that the stream delivers while still inside `start` is logged between
        // `starting` and `started`.
        auto run = stream.start([=](const StreamEvent<T>& event) {
            if (!event) {
                // A cancelled stream counts as `interrupted`, so `logErrors`, which asks for
                // `failed` alone, stays silent about it.
                event.error().is(platform::ErrCanceled) ? log(interrupted) : log(failed, event.error().text());
            } else if (!*event) {
                log(completed);
            } else if constexpr (Describable<T>) {
                log(value, describe(**event));
            } else {
                log(value);
            }
            // Logged before the observer hears of the end, so that whatever it logs in answer
            // comes later.
            if (isEnd(event)) log(terminated);
            observer(event);
        });
        log(started);
        // The pointer is null, yet its deleter runs when the last copy goes, and that is the
        // disposal. The source's run is let go first, so what this sets off comes before
        // `disposed`.
        return std::shared_ptr<void>(nullptr, [=](void*) mutable {
            run.reset();
            log(disposed);
        });
    });
}

template <class T>
Stream<T> logErrors(const Stream<T>& stream, std::string identifier, KRLogger to, LogLevel level,
                    CallSite site = std::source_location::current()) {
    return logEvents(stream, std::move(identifier), {StreamEventKind::failed}, std::move(to), level, site);
}
template <class T>
Stream<T> logValues(const Stream<T>& stream, std::string identifier, KRLogger to, LogLevel level,
                    CallSite site = std::source_location::current()) {
    return logEvents(stream, std::move(identifier), {StreamEventKind::value}, std::move(to), level, site);
}
template <class T>
Stream<T> logResults(const Stream<T>& stream, std::string identifier, KRLogger to, std::optional<LogLevel> level = {},
                     CallSite site = std::source_location::current()) {
    // Without a level, values go out at debug and failures at error.
    return logEvents(stream, std::move(identifier), {StreamEventKind::value, StreamEventKind::failed}, std::move(to),
                     level, site);
}

/// To the diagnostic log: values under the flag `success`, failures under `failure`, and neither without its flag.
/// `successValue` stands in for the stream's own values.
template <class T>
Stream<T> log(const Stream<T>& stream, std::string message, std::optional<DiagLogFlag> success,
              std::optional<DiagLogFlag> failure, LogValue successValue = {}, LogValue failureValue = {},
              CallSite site = std::source_location::current()) {
    return Stream<T>([=](const StreamObserver<T>& observer) {
        return stream.start([=](const StreamEvent<T>& event) {
            // Completion is an event with neither error nor value; it matches neither branch and
            // is passed on unlogged.
            if (!event && failure && !event.error().is(platform::ErrCanceled)) {
                DiagLog::shared()->logEvent(message, *failure, failureValue, event.error(), site);
            } else if (event && *event && success) {
                // A copy, because the captured value has to serve later events as well.
                LogValue value = successValue;
                if constexpr (Describable<T>)
                    if (!value.text()) value = LogValue(**event);
                DiagLog::shared()->logEvent(message, *success, value, {}, site);
            }
            observer(event);
        });
    });
}

} // namespace kestovane::Signals
