#pragma once

#include "VantoNetworking/PingResult.h"
#include "platform/Descriptor.h"
#include "platform/Queue.h"

/// Apart from the other pinger's types, some of which have the same names.
namespace kestovane::KRModels {

using VantoNetworking::ICMPType;
using VantoNetworking::IPHeader;
using VantoNetworking::PingError;

/// Times are in seconds.
struct PingConfiguration {
    double pingInterval = 0; // from the end of a round to the next one
    double timeoutInterval = 5;
    bool handleBackgroundTransitions = true; // only carried along
    std::optional<std::int64_t> timeToLive{}; // of sockets that are opened from now on
    std::int64_t payloadSize = 16;            // an even number
    bool haltAfterTarget = true;              // else the socket stays open, and the count goes on
};

/// One round.
struct PingResponse {
    std::uint16_t identifier = 0;
    std::optional<std::string> ipAddress;
    std::uint16_t sequenceNumber = 0;
    std::uint64_t trueSequenceNumber = 0; // the same, but never back to 0 by itself
    double duration = 0;
    std::optional<platform::Error> error;  // a PingError
    std::optional<std::int64_t> byteCount; // of the whole packet that came back
    std::optional<IPHeader> ipHeader;      // of the answer
};
using PingResult = VantoNetworking::PingStatistics<PingResponse>;

class PingDelegate {
public:
    virtual ~PingDelegate() = default;
    virtual void pingResponseReceived(const PingResponse& response) = 0;
};

/// Sends echoes to one destination in rounds: each ends with an answer, an error or after its time, and is reported.
/// The series ends when it has reached its count. Work is done on a thread of its own; any thread may call.
///
/// Needs the right to open raw sockets: root's, or the capability CAP_NET_RAW.
class Pellowen {
public:
    struct Destination : VantoNetworking::Destination {
        /// Any text that is no IPv4 address stands for 255.255.255.255.
        static Destination withIPv4Address(const std::string& text);
        /// Blocks for the lookup, as the next one does.
        static platform::Result<Destination> withHostname(const std::string& host);
        /// Fails with `hostNotFound` when the host has no IPv4 address, else with `addressLookupError`, or with
        /// `unknownHostError` when the system could not even ask.
        static platform::Result<sockaddr_in> getIPv4AddressFromHost(const std::string& host);
    };

    /// Opens the socket; fails without the right to. Reports go to `queue`, which must outlive the pinger.
    static platform::Result<std::unique_ptr<Pellowen>> create(Destination destination, PingConfiguration configuration,
                                                              platform::Queue& queue,
                                                              std::optional<std::string> socketBindToInterface = {});

    // Change these only before a start or after a stop.
    Destination destination;
    PingConfiguration configuration;
    std::function<void(const PingResponse&)> observer;
    std::function<void(const PingResult&)> finished; // with each end of a series, and each stop
    std::weak_ptr<PingDelegate> delegate; // told after the observer
    std::optional<std::int64_t> targetCount; // rounds in a series; endless when absent

    /// The rounds since the last reset.
    std::uint64_t currentCount();

    /// Fails when the socket has to be opened and can't be. Goes on with the next number in sequence.
    platform::Result<> startPinging();
    /// When it returns, no further responses are on their way to the queue; those there already still come.
    void stopPinging(bool resetSequence);
    /// The same, and closes the socket.
    void haltPinging(bool resetSequence);

private:
    Pellowen(Destination, PingConfiguration, platform::Queue&, std::optional<std::string> socketBindToInterface);

    // On the pinger's own queue.
    platform::Result<> openSocket();
    void closeSocket();
    void beginRound();
    platform::Result<> transmitEcho();
    void handleDatagram(platform::ByteView packet);
    void timeout();
    void endRound(std::optional<platform::Error> error, std::optional<platform::ByteView> packet = {});
    void advanceSequence();
    void scheduleNextRound();
    void stop(bool resetSequence);
    void deliverResult();

    platform::Queue& currentQueue_;
    const std::optional<std::string> socketBindToInterface_;
    const std::uint16_t identifier_;
    platform::Uuid fingerprint_ = platform::Uuid::random();

    platform::Descriptor socket_;
    std::vector<PingResponse> responses_; // since the last reset
    std::set<std::uint16_t> erroredIndices_; // of rounds that were given up
    std::uint16_t sequenceIndex_ = 0;
    std::uint64_t trueSequenceIndex_ = 0;
    platform::Instant sequenceStart_;
    bool isPinging_ = false;
    bool isStopped_ = false;

    platform::Source socketSource_;
    platform::WorkItem timeoutTimer_, nextRound_;

    platform::Queue queue_; // last, so that its thread has ended before anything else goes
};

} // namespace kestovane::KRModels
