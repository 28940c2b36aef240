/*
 * Sends ICMP echo requests to one IPv4 address, one round at a time, and reports answers, errors
 * and timeouts. A round runs from beginRound() through transmitEcho() to handleDatagram() or
 * timeout(); these end it, advance the number and let scheduleNextRound() start another, stop or
 * deliver the result. The state of the rounds is changed on the internal queue_, which the public
 * calls enter with sync(); the observer, the delegate and finished are called on the queue handed
 * in.
 */
#include "KRModels/network/Pellowen.h"

#include "VantoNetworking/EchoSocket.h"
#include "platform/Dial.h"

#include <cstring>
#include <netdb.h>
#include <poll.h>

namespace kestovane::KRModels {

using platform::ByteView;
using platform::fail;
using platform::Result;

Pellowen::Destination Pellowen::Destination::withIPv4Address(const std::string& text) {
    return {VantoNetworking::Destination::withIPv4Address(text)};
}

Result<Pellowen::Destination> Pellowen::Destination::withHostname(const std::string& host) {
    const auto address = getIPv4AddressFromHost(host);
    if (!address) return fail(address.error());
    return Destination{{host, *address}};
}

Result<sockaddr_in> Pellowen::Destination::getIPv4AddressFromHost(const std::string& host) {
    const auto found = platform::resolveHost(host);
    if (found) return sockaddr_in{.sin_family = AF_INET, .sin_addr = *found};
    switch (found.error().code()) {
    case EAI_NODATA:
    case EAI_ADDRFAMILY: return fail(PingError::hostNotFound);
    // EAI_SYSTEM and EAI_MEMORY tell of trouble in the system, not with the name, and so get an
    // error of their own.
    case EAI_SYSTEM:
    case EAI_MEMORY: return fail(PingError::unknownHostError);
    default: return fail(PingError::addressLookupError);
    }
}

Pellowen::Pellowen(Destination to, PingConfiguration with, platform::Queue& queue,
                   std::optional<std::string> socketBindToInterface)
    : destination(std::move(to)), configuration(with), currentQueue_(queue),
      socketBindToInterface_(std::move(socketBindToInterface)), identifier_(VantoNetworking::randomIdentifier()),
      queue_("Pellowen internal", queue.clock()) {}

Result<std::unique_ptr<Pellowen>> Pellowen::create(Destination destination, PingConfiguration configuration,
                                                   platform::Queue& queue,
                                                   std::optional<std::string> socketBindToInterface) {
    std::unique_ptr<Pellowen> pinger(
        new Pellowen(std::move(destination), configuration, queue, std::move(socketBindToInterface)));
    // Opened on the internal queue, where the socket is used from then on. No request goes out
    // before startPinging().
    if (auto opened = pinger->queue_.sync([&] { return pinger->openSocket(); }); !opened) return fail(opened.error());
    return pinger;
}

Result<> Pellowen::openSocket() {
    auto socket = VantoNetworking::openEchoSocket({socketBindToInterface_, configuration.timeToLive});
    if (!socket) return fail(socket.error());
    socket_ = std::move(*socket);
    socketSource_ = queue_.watch(socket_.get(), POLLIN, [this](short) {
        VantoNetworking::receiveEchoes(socket_, [this](ByteView packet) { handleDatagram(packet); });
    });
    return {};
}

void Pellowen::closeSocket() {
    timeoutTimer_.cancel();
    // The watch ends before the descriptor closes, so that it doesn't poll a closed or reused one.
    socketSource_.cancel();
    socket_.reset();
}

std::uint64_t Pellowen::currentCount() {
    return queue_.sync([this] { return trueSequenceIndex_; });
}

Result<> Pellowen::startPinging() {
    return queue_.sync([this]() -> Result<> {
        // A halt closes the socket, so pinging again needs a new one. If that fails, the pinger
        // stays stopped.
        if (!socket_)
            if (auto opened = openSocket(); !opened) return opened;
        isStopped_ = false;
        beginRound();
        return {};
    });
}

void Pellowen::beginRound() {
    // Covers a start during a running round, and a scheduled round that comes due after a stop,
    // since stop() leaves nextRound_ armed.
    if (isPinging_ || isStopped_) return;
    isPinging_ = true;
    sequenceStart_ = queue_.clock().now();
    // Those of earlier rounds must not disturb this one.
    timeoutTimer_.cancel();
    nextRound_.cancel();
    timeoutTimer_ = queue_.after(platform::fromSeconds(configuration.timeoutInterval), [this] { timeout(); });
    if (auto sent = transmitEcho(); !sent) {
        endRound(sent.error());
        erroredIndices_.insert(sequenceIndex_);
        scheduleNextRound();
    }
}

Result<> Pellowen::transmitEcho() {
    const auto request = VantoNetworking::ICMPUtils::makeEchoRequest(identifier_, sequenceIndex_, fingerprint_,
                                                                     configuration.payloadSize);
    if (!request) return fail(request.error());
    return VantoNetworking::sendEcho(socket_, destination.ipv4Address, *request);
}

void Pellowen::handleDatagram(ByteView packet) {
    if (isStopped_) return;
    const auto isAnswer = VantoNetworking::ICMPUtils::validateResponse(packet, fingerprint_, identifier_,
                                                                       erroredIndices_, sequenceIndex_);
    // The check has three outcomes: false drops the packet while the timer runs on, true ends the
    // round as answered, and an error ends it with that error.
    if (isAnswer && !*isAnswer) return;
    timeoutTimer_.cancel();
    endRound(isAnswer ? std::nullopt : std::optional(isAnswer.error()), packet);
    advanceSequence();
    scheduleNextRound();
}

/// Also after a request that could not be sent, unless another round has begun: the number is then used up.
void Pellowen::timeout() {
    // The round ends before the number advances, as the response carries the current one. The
    // number goes into erroredIndices_, which handleDatagram() hands to the check of later
    // packets.
    endRound(PingError::responseTimeout);
    erroredIndices_.insert(sequenceIndex_);
    advanceSequence();
    scheduleNextRound();
}

void Pellowen::endRound(std::optional<platform::Error> error, std::optional<ByteView> packet) {
    const std::chrono::duration<double> duration = queue_.clock().now() - sequenceStart_;
    PingResponse response{.identifier = identifier_,
                          .ipAddress = destination.ip(),
                          .sequenceNumber = sequenceIndex_,
                          .trueSequenceNumber = trueSequenceIndex_,
                          .duration = duration.count(),
                          .error = std::move(error)};
    if (packet) {
        response.byteCount = static_cast<std::int64_t>(packet->size());
        // The packet is only a view, so the header is copied out, and only for an answer that
        // passed the check.
        if (!response.error) std::memcpy(&response.ipHeader.emplace(), packet->data(), sizeof(IPHeader));
    }
    isPinging_ = false;
    responses_.push_back(response);
    // A timeout can still fire after a stop without reset; it is then recorded but not reported.
    if (isStopped_) return;
    // What is needed is captured by value and the pinger itself is not, so this doesn't rely on
    // the pinger still being there. The delegate is locked only when the report runs.
    currentQueue_.async([observer = observer, delegate = delegate, response = std::move(response)] {
        if (observer) observer(response);
        if (auto told = delegate.lock()) told->pingResponseReceived(response);
    });
}

void Pellowen::advanceSequence() {
    ++sequenceIndex_;
    ++trueSequenceIndex_;
}

void Pellowen::scheduleNextRound() {
    // An answered or timed-out round has already advanced the number: with a target of 3, rounds
    // 0, 1 and 2 leave it at 3, which ends the run.
    const bool hasReachedTarget = targetCount && sequenceIndex_ >= *targetCount;
    if (hasReachedTarget && configuration.haltAfterTarget) {
        stop(true);
        closeSocket();
    } else if (hasReachedTarget) {
        // No further round is scheduled, but the socket stays open and the numbers and responses
        // are kept.
        deliverResult();
    } else if (!isStopped_) {
        nextRound_ = queue_.after(platform::fromSeconds(configuration.pingInterval), [this] { beginRound(); });
    }
}

void Pellowen::stopPinging(bool resetSequence) {
    queue_.sync([=, this] { stop(resetSequence); });
}

void Pellowen::haltPinging(bool resetSequence) {
    queue_.sync([=, this] {
        stop(resetSequence);
        closeSocket();
    });
}

void Pellowen::stop(bool resetSequence) {
    isStopped_ = true;
    isPinging_ = false;
    // Must come before the reset, which empties the responses and sets the count to 0.
    deliverResult();
    if (!resetSequence) return;
    timeoutTimer_.cancel();
    sequenceIndex_ = 0;
    trueSequenceIndex_ = 0;
    erroredIndices_.clear();
    responses_.clear();
    // The numbers begin anew: a late answer to an old one must not pass for an answer to the new.
    fingerprint_ = platform::Uuid::random();
}

void Pellowen::deliverResult() {
    if (!finished) return;
    PingResult result(responses_, static_cast<std::int64_t>(trueSequenceIndex_));
    currentQueue_.async([finished = finished, result = std::move(result)] { finished(result); });
}

} // namespace kestovane::KRModels
