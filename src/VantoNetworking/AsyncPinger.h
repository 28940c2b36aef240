#pragma once

#include "VantoNetworking/AsyncPingerThreadHandler.h"
#include "VantoNetworking/PingResult.h"
#include "platform/Descriptor.h"

namespace kestovane::VantoNetworking {

class AsyncPinger;

/// How far a series has come.
struct State {
    std::uint16_t sequenceIndex = 0;
    std::uint64_t attemptsCount = 0;
    bool hasReachedTargetCount = false;
    const std::vector<PingResponse>& responses;
};

/// Called on the pinger's thread; may release the pinger.
class AsyncPingerDelegate {
public:
    virtual ~AsyncPingerDelegate() = default;
    /// Unless told otherwise, a series ends when it has reached its count.
    virtual bool asyncPingerShouldSendNextPing(AsyncPinger&, const State& state) {
        return !state.hasReachedTargetCount;
    }
};

/// One series of echoes to one destination, each sent when the one before is answered or given up. Failures are part
/// of the result. The dispatcher makes, starts and cancels it; must be owned by a shared pointer.
class AsyncPinger : public std::enable_shared_from_this<AsyncPinger> {
public:
    using Result = platform::Promise<PingResult>;

    AsyncPinger(Config config, Result result, std::shared_ptr<AsyncPingerThreadHandlerProtocol> threadHandler);
    /// Any thread. An unfinished series ends as cancelled.
    ~AsyncPinger();

    /// Once, from any thread.
    void start();
    /// Ends the series with `PingError::canceled`, unless it has ended. Any thread.
    void cancel();

private:
    // On the pinger's thread.
    void sendNextPingIfNeeded();
    void sendPing();
    platform::Result<> trySendPing();
    void receive();
    void handleResponse(platform::ByteView packet);
    void handleTimeout();
    void closeAttempt(std::optional<platform::Error> error, std::optional<platform::ByteView> packet = {});
    void finish();

    bool hasEnded() const { return result_.isSettled(); }
    platform::Closure weakly(void (AsyncPinger::*step)());

    const Config config_;
    const Result result_;
    const std::shared_ptr<AsyncPingerThreadHandlerProtocol> threadHandler_;
    const std::uint16_t identifier_;
    const platform::Uuid fingerprint_ = platform::Uuid::random();

    // On the pinger's thread.
    platform::Queue* runLoop_ = nullptr;
    platform::Descriptor socket_;
    platform::Source socketSource_; // released before the socket
    platform::WorkItem timeoutTimer_;
    std::set<std::uint16_t> erroredIndices_; // of requests that were given up
    std::uint16_t sequenceIndex_ = 0;
    std::uint64_t attemptsCount_ = 0;
    platform::Instant pingStart_;
    std::vector<PingResponse> responses_;
};

} // namespace kestovane::VantoNetworking
