#include "VantoNetworking/AsyncPinger.h"

#include "platform/Random.h"
#include "platform/network/InterfaceBinding.h"
#include "platform/packets/IcmpSocket.h"

#include <cerrno>
#include <cstring>
#include <net/if.h>
#include <poll.h>
#include <sys/socket.h>

namespace kestovane::VantoNetworking {

using platform::ByteView;
using platform::Descriptor;
using platform::Error;
using platform::fail;

namespace {

std::uint16_t randomIdentifier() {
    constexpr std::uint16_t excluded = 0xFFFF;
    std::uint16_t number = excluded;
    while (number == excluded)
        if (!platform::fillRandom({reinterpret_cast<std::uint8_t*>(&number), sizeof number})) return 0;
    return number;
}

platform::Result<> setOption(const Descriptor& socket, int option, int value) {
    if (::setsockopt(socket.get(), IPPROTO_IP, option, &value, sizeof value) == 0) return {};
    return fail(PingError::with(PingError::socketOptionsSetError, "err: " + std::to_string(errno)));
}

} // namespace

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
        auto socket = createSocket();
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
    return sendRequest(*request);
}

platform::Result<Descriptor> AsyncPinger::createSocket() const {
    auto socket = platform::openIcmpSocket();
    if (!socket) return fail(PingError::with(PingError::socketCreationFailed, "error: " + socket.error().text()));
    if (config_.timeToLive)
        if (auto set = setOption(*socket, IP_TTL, static_cast<int>(*config_.timeToLive)); !set)
            return fail(set.error());
    if (auto set = setOption(*socket, IP_MTU_DISCOVER, config_.dontFragment ? IP_PMTUDISC_DO : IP_PMTUDISC_DONT); !set)
        return fail(set.error());
    if (config_.socketBindToInterface)
        if (auto bound = platform::bindToInterface(socket->get(), AF_INET,
                                                   ::if_nametoindex(config_.socketBindToInterface->c_str()));
            !bound)
            return fail(
                PingError::with(PingError::socketOptionsSetError, "err: " + std::to_string(bound.error().code())));
    return socket;
}

platform::Result<> AsyncPinger::sendRequest(ByteView request) const {
    const sockaddr_in& address = config_.destination.ipv4Address;
    ssize_t sent = ::sendto(socket_.get(), request.data(), request.size(), MSG_NOSIGNAL,
                            reinterpret_cast<const sockaddr*>(&address), sizeof address);
    if (sent == static_cast<ssize_t>(request.size())) return {};
    if (sent >= 0) return fail(PingError::unknownRequestError);
    // No room in the socket's buffer: it would only be worse later.
    if (errno == EAGAIN) return fail(PingError::requestTimeout);
    return fail(PingError::with(PingError::requestError, std::strerror(errno)));
}

void AsyncPinger::receive() {
    platform::Bytes buffer(65535);
    while (socket_) {
        ssize_t size = ::recv(socket_.get(), buffer.data(), buffer.size(), 0);
        if (size < 0) return;
        handleResponse({buffer.data(), static_cast<std::size_t>(size)});
    }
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
