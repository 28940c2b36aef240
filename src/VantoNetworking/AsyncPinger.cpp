#include "VantoNetworking/AsyncPinger.h"

#include "VantoNetworking/EchoSocket.h"

#include <cstring>
#include <poll.h>

namespace kestovane::VantoNetworking {

using platform::ByteView;
using platform::Error;
using platform::fail;

AsyncPinger::AsyncPinger(Config config, Result result, std::shared_ptr<AsyncPingerThreadHandlerProtocol> threadHandler)
    : config_(std::move(config)), result_(std::move(result)), threadHandler_(std::move(threadHandler)),
      identifier_(randomIdentifier()) {}

AsyncPinger::~AsyncPinger() {
    cancel();
    threadHandler_->killThread();
}

platform::Closure AsyncPinger::weakly(void (AsyncPinger::*step)()) {
    return [weak = weak_from_this(), step] {
        if (auto self = weak.lock()) (*self.*step)();
    };
}

void AsyncPinger::start() {
    threadHandler_->execute([weak = weak_from_this()](platform::Queue& runLoop) {
        auto self = weak.lock();
        if (!self) return;
        self->runLoop_ = &runLoop;
        self->pingStart_ = runLoop.clock().now();
        self->sendNextPingIfNeeded();
    });
}

void AsyncPinger::cancel() { result_.reject(PingError::canceled); }

void AsyncPinger::sendNextPingIfNeeded() {
    if (hasEnded()) return;
    const bool hasReachedTargetCount =
        config_.targetCount <= 0 || attemptsCount_ >= static_cast<std::uint64_t>(config_.targetCount);
    const State state{sequenceIndex_, attemptsCount_, hasReachedTargetCount, responses_};
    AsyncPingerDelegate standard;
    auto delegate = config_.delegate.lock();
    if (!(delegate ? *delegate : standard).asyncPingerShouldSendNextPing(*this, state)) return finish();

    const platform::Duration pause =
        sequenceIndex_ == 0 ? platform::Duration::zero() : platform::fromSeconds(config_.pingInterval);
    runLoop_->after(pause, weakly(&AsyncPinger::sendPing));
}

void AsyncPinger::finish() {
    timeoutTimer_.cancel();
    socketSource_.cancel();
    socket_.reset();
    result_.resolve(responses_, sequenceIndex_, attemptsCount_);
}

void AsyncPinger::sendPing() {
    if (hasEnded()) return;
    if (auto sent = trySendPing(); !sent) {
        closeAttempt(sent.error());
        sendNextPingIfNeeded();
    }
}

platform::Result<> AsyncPinger::trySendPing() {
    if (!socket_) {
        auto socket = openEchoSocket({config_.socketBindToInterface, config_.timeToLive, config_.dontFragment});
        if (!socket) return fail(socket.error());
        socket_ = std::move(*socket);
        socketSource_ = runLoop_->watch(socket_.get(), POLLIN, [weak = weak_from_this()](short) {
            if (auto self = weak.lock()) self->receive();
        });
    }
    auto request = ICMPUtils::makeEchoRequest(identifier_, sequenceIndex_, fingerprint_, config_.payloadSize);
    if (!request) return fail(request.error());
    timeoutTimer_ =
        runLoop_->after(platform::fromSeconds(config_.timeoutInterval), weakly(&AsyncPinger::handleTimeout));
    pingStart_ = runLoop_->clock().now();
    return sendEcho(socket_, config_.destination.ipv4Address, *request);
}

void AsyncPinger::receive() {
    receiveEchoes(socket_, [this](ByteView packet) { handleResponse(packet); });
}

void AsyncPinger::handleResponse(ByteView packet) {
    if (hasEnded()) return;
    auto isAnswer = ICMPUtils::validateResponse(packet, fingerprint_, identifier_, erroredIndices_, sequenceIndex_);
    if (isAnswer && !*isAnswer) return;
    closeAttempt(isAnswer ? std::nullopt : std::optional(isAnswer.error()), packet);
    ++sequenceIndex_;
    sendNextPingIfNeeded();
}

void AsyncPinger::handleTimeout() {
    if (hasEnded()) return;
    closeAttempt(PingError::responseTimeout);
    erroredIndices_.insert(sequenceIndex_++);
    sendNextPingIfNeeded();
}

void AsyncPinger::closeAttempt(std::optional<Error> error, std::optional<ByteView> packet) {
    timeoutTimer_.cancel();
    const std::chrono::duration<double> duration = runLoop_->clock().now() - pingStart_;
    PingResponse response{.identifier = identifier_,
                          .ipAddress = config_.destination.ip(),
                          .sequenceIndex = sequenceIndex_,
                          .attemptsCount = attemptsCount_++,
                          .duration = duration.count(),
                          .error = std::move(error)};
    if (packet) {
        response.byteCount = static_cast<std::int64_t>(packet->size());
        if (!response.error) std::memcpy(&response.ipHeader.emplace(), packet->data(), sizeof(IPHeader));
    }
    responses_.push_back(std::move(response));
}

} // namespace kestovane::VantoNetworking
