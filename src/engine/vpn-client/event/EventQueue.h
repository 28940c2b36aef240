#pragma once
// State reports of the engine to its host. Any thread posts them, without ever waiting for the host; one
// thread hands them to the host's hook, in order.

#include "platform/Channel.h"
#include "platform/Published.h"
#include "platform/Task.h"

#include <cstdint>
#include <functional>
#include <string>

namespace engine::event {

enum class Code : std::uint8_t {
    unknown = 0,
    rekeyProcessStarted = 1,
    rekeyProcessFinished = 2,
    rekeyInitiated = 3,
    rekeySuccess = 4,
    rekeyFailure = 5, // with the error's text
    nonetCheckSuccess = 6,
    nonetCheckFailure = 7, // with "timeout" or "waitgroup closed"
    nonetCheckError = 8,   // with the error's text
    selfhealingStarted = 9,
    selfhealingFinished = 10,
    selfhealingNeedReconnect = 11, // with the address to reconnect to
    selfhealingFailure = 12,
    sessionExpiredNeedReconnect = 13,
};

using Hook = std::function<void(Code, const std::string& text)>;

/// The process has one queue, behind the two functions below; tests make their own.
class EventQueue {
public:
    /// The hook in force when an event is delivered gets it, not the one when it was posted.
    void SetHook(Hook);
    /// Dropped when no hook was ever set, or when 256 events wait already.
    void Notify(Code, std::string text = {});

private:
    struct queuedEvent {
        Code code;
        std::string data;
    };
    void drain(const platform::Context&);

    platform::Channel<queuedEvent> queue_{256};
    platform::Published<const Hook> hook_;
    std::once_flag started_;
    platform::Task<> drain_; // last, so that it has ended before the others go
};

void SetHook(Hook);
void Notify(Code, std::string text = {});

} // namespace engine::event
