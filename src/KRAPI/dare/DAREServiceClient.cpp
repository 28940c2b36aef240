/*
 * Talks to the rerouting service over gRPC and delivers the answers as promises. `connect` settles
 * the promise of a connection; `start` gives each request a task that waits for that promise, gets
 * a channel and runs the request through `call`. `close` puts a fresh promise in place and cancels
 * the context shared by the calls, after which the client can be connected again. The mutex guards
 * this exchange, while running tasks keep to their own copy of the promise.
 */
#include "KRAPI/dare/DAREServiceClient.h"

#include "BundleUtils/BundleUtils.h"
#include "KRAPI/dare/dare.grpc.pb.h"
#include "KRLog/DiagLog.h"
#include "KRLog/KRLogger.h"
#include "KRModels/AppFoundation/Constants.h"
#include "coding/Text.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <grpcpp/grpcpp.h>

namespace kestovane {

using namespace std::chrono_literals;
using namespace dare_proto;
using platform::Context;
using platform::Date;
using platform::Error;
using platform::fail;
using platform::Promise;
using platform::Result;

namespace {

constexpr auto waitForConnect = 5s;
// How far in the past a reported rotation may lie before `makeSDNStatus` refuses the answer.
constexpr double oldestRotation = 60; // seconds

void logDiag(const std::string& message) {
    // Made on first use and never deleted, so that messages logged during exit still find it.
    static const auto* logger = new KRLogger(BundleUtils::framework("KRAPI"));
    logger->verbose(message);
    // A process whose bundle identifier contains "PacketTunnel" writes to the logger alone; one
    // without an identifier writes to both.
    if (!platform::Bundle::main().identifier.value_or("").contains("PacketTunnel")) DiagLog::shared()->logInfo(message);
}

/// "SERVER_REPLY_NOT_MODIFIED" is "serverReplyNotModified"; a number without a name "UNRECOGNIZED(7)".
std::string nameOf(const std::string& schemaName, int number) {
    // Protobuf gives an empty name for a number that its schema doesn't list, as a newer service
    // may send.
    if (schemaName.empty()) return fmt::format("UNRECOGNIZED({})", number);
    std::string name;
    bool upper = false;
    for (char c : schemaName) {
        // An underscore is dropped and lets the next letter keep its capital; the other letters
        // become small.
        if (c != '_') name += upper ? c : static_cast<char>(std::tolower(c));
        upper = c == '_';
    }
    return name;
}

std::string textOf(const SDNCapability& capability) {
    return capability.capability_identifier() + ":" + capability.capability_unit();
}

/// One call; the end of `context` cancels it.
template <class Request, class Reply, class CallMethod>
Result<Reply> call(const std::shared_ptr<grpc::Channel>& channel, const Context& context, CallMethod method,
                   const Request& request) {
    grpc::ClientContext clientContext;
    // Declared after `clientContext`, so it is destroyed first, and its destructor waits for a
    // callback that is running: `TryCancel` can't reach a context that is gone. If the token has
    // already been stopped, the callback runs right here.
    std::stop_callback cancel(context.token(), [&] { clientContext.TryCancel(); });
    Reply reply;
    const auto stub = DAREService::NewStub(channel);
    const grpc::Status status = (stub.get()->*method)(&clientContext, request, &reply);
    if (status.ok()) return reply;
    // The gRPC code is kept both as the error's code and in its text: "no route" with code 14
    // reads "no route (14)".
    const Error error("grpc", status.error_code(),
                      fmt::format("{} ({})", status.error_message(), int(status.error_code())));
    logDiag("DARE gRPC error: " + error.text());
    return fail(error);
}

} // namespace

// Only stores the settings, with the VPN's constants for a missing host or port. No connection is
// made before `connect`.
DAREServiceClient::DAREServiceClient(std::optional<std::string> host, std::optional<std::uint16_t> port,
                                     std::function<GrpcConnection::Interceptors()> interceptors)
    : host_(host.value_or(Constants::VPN::dareServiceIp())), port_(port.value_or(Constants::VPN::dareServicePort)),
      interceptors_(std::move(interceptors)) {}

DAREServiceClient::~DAREServiceClient() { close(); }

void DAREServiceClient::connect(const std::optional<std::string>& bindToInterface) {
    std::lock_guard guard(mutex_);
    // The first `connect` wins, even if a later one names another interface; changing the
    // interface takes a `close` first.
    if (connection_.isSettled()) return;
    logDiag("DARE init new connection... bindToInterface: " + bindToInterface.value_or("none"));
    // Also releases the calls that were started earlier and are waiting for this promise.
    connection_.resolve(std::make_shared<GrpcConnection>(
        GrpcConnection::Options{host_, port_, bindToInterface, logDiag, interceptors_}));
}

void DAREServiceClient::close() {
    std::unique_lock lock(mutex_);
    // Later calls wait for a new `connect`. The old promise lives until the end of this function,
    // so a connection that it holds last is let go without the lock.
    const Promise<Connection> closed = std::exchange(connection_, Promise<Connection>());
    const auto calls = std::exchange(calls_, std::nullopt);
    // Cancelling can run callbacks on this thread. With the mutex still held, one that used this
    // client would block forever.
    lock.unlock();
    if (calls) calls->cancel();
}

/// Runs `call(context, channel)` on a thread of its own, once there is a connection.
template <class T, class Call>
Promise<T> DAREServiceClient::start(Call call) {
    std::lock_guard guard(mutex_);
    // The first call after construction or `close` makes the context that is the parent of those
    // that follow, so one cancel reaches them all.
    if (!calls_) calls_.emplace();
    // The task takes copies of the call and the promise and no `this`. A `close` followed by a
    // `connect` therefore doesn't move it to the new connection.
    platform::Task<T> task("dare call", *calls_,
                           [call = std::move(call), pending = connection_](const Context& context) -> Result<T> {
                               // The 5 seconds limit only this wait; the request below runs under
                               // `context` itself. A cancel during the wait ends in the same
                               // `connectionUnavailable`.
                               auto connection = pending.wait(context.withTimeout(waitForConnect));
                               if (!connection) {
                                   logDiag("DARE connectionUnavailable");
                                   return fail(DareServiceError::connectionUnavailable);
                               }
                               auto channel = (*connection)->channel(context);
                               if (!channel) {
                                   logDiag("DARE gRPC error: " + channel.error().text());
                                   return fail(channel.error());
                               }
                               return call(context, *channel);
                           });
    // The promise has to be taken before the task is moved away.
    Promise<T> result = task.promise();
    tasks_.store(std::move(task));
    return result;
}

Promise<> DAREServiceClient::rerouteToSDNUnit(const std::optional<DARESdnUnit>& unit) {
    RerouteToSDNUnitRequest request;
    request.set_sdn_unit(unit ? unit->rawValue() : "");
    logDiag("DARE rerouteToSDNUnit(\"" + request.sdn_unit() + "\")");
    return start<void>([request](const Context& context, const auto& channel) -> Result<> {
        using Method =
            grpc::Status (DAREService::Stub::*)(grpc::ClientContext*, const RerouteToSDNUnitRequest&, ServerReply*);
        // `Reply` appears only in the result of `call`, so it can't be deduced and the types are
        // spelled out.
        auto reply = call<RerouteToSDNUnitRequest, ServerReply>(channel, context,
                                                                Method(&DAREService::Stub::RerouteToSDNUnit), request);
        if (!reply) return fail(reply.error());
        const std::string status = nameOf(ServerReplyStatus_Name(reply->status()), reply->status());
        logDiag("DARE reply: " + status);
        // A request that changes nothing succeeds as well, so the same unit can be asked for
        // repeatedly.
        if (reply->status() == SERVER_REPLY_SUCCESS || reply->status() == SERVER_REPLY_NOT_MODIFIED) return {};
        const Error error = DareServiceError::serverReplyError(status);
        logDiag("DARE error: " + error.text());
        return fail(error);
    });
}

Promise<SDNStatus> DAREServiceClient::getSDNStatus() {
    logDiag("DARE getSDNStatus");
    return start<SDNStatus>([](const Context& context, const auto& channel) -> Result<SDNStatus> {
        using Method =
            grpc::Status (DAREService::Stub::*)(grpc::ClientContext*, const SDNStatusRequest&, SDNStatusReply*);
        auto reply =
            call<SDNStatusRequest, SDNStatusReply>(channel, context, Method(&DAREService::Stub::GetSDNStatus), {});
        if (!reply) return fail(reply.error());
        logDiag("DARE getSDNStatus status: KRAPI.DARE_SDNStatusReply");
        // `next_rotation` counts seconds since 1970, so 1060 at a clock of 1000 is logged as 60.
        // This value is only for the log, which is written before the checks and so shows refused
        // answers too.
        const double rotationIn =
            static_cast<double>(reply->next_rotation()) - platform::Clock::system().date().secondsSince1970;
        logDiag(fmt::format("DARE SDNStatusReply – status: {}, currentEnabledUnit: {}, nextRotation(rotator only): {}s",
                            nameOf(StatusReplyStatus_Name(reply->current_sdn_status()), reply->current_sdn_status()),
                            reply->current_enabled_unit(), coding::shortest(rotationIn)));
        return makeSDNStatus(*reply);
    });
}

// Refuses an answer in two cases: its status is unknown and its current unit isn't on offer, or
// its rotation is too long past. The error then holds the details for the log.
Result<SDNStatus> DAREServiceClient::makeSDNStatus(const SDNStatusReply& from) {
    SDNStatus status;
    bool isCurrentListed = false;
    std::vector<std::string> texts;
    for (const SDNCapability& capability : from.capabilities()) {
        // When an identifier comes twice, the later capability replaces the earlier one, though
        // both appear in `texts`.
        status.capabilities[capability.capability_identifier()] =
            DARESdnUnit::fromRawValue(capability.capability_unit());
        // Unset strings read as the same default in protobuf. Without `has_capability_unit`, a
        // capability with no unit would match an answer with no current unit.
        isCurrentListed |=
            capability.has_capability_unit() && capability.capability_unit() == from.current_enabled_unit();
        texts.push_back(textOf(capability));
    }
    const std::string name = nameOf(StatusReplyStatus_Name(from.current_sdn_status()), from.current_sdn_status());
    const bool isKnown = from.current_sdn_status() == STATUS_ENABLED || from.current_sdn_status() == STATUS_NOT_ENABLED;
    // Either sign is enough: a known status passes with an unlisted unit, and an unknown status
    // passes when its unit is listed.
    if (!isKnown && !isCurrentListed)
        return fail(DareServiceError::statusReplyError(
            fmt::format("DARE_StatusReplyStatus: {}, currentEnabledUnit(unavailable): {}, capabilities: [{}]", name,
                        from.current_enabled_unit(), fmt::join(texts, ", "))));

    const Date rotation{static_cast<double>(from.next_rotation())};
    const double rotationIn = rotation - platform::Clock::system().date();
    // A rotation 59 seconds ago still passes, one exactly 60 seconds ago doesn't. The leeway means
    // that callers can see a negative time to the next rotation.
    if (rotationIn <= -oldestRotation)
        return fail(DareServiceError::statusReplyError(
            fmt::format("DARE_StatusReplyStatus: {}, currentEnabledUnit: {}, nextRotation(rotator only): {}", name,
                        from.current_enabled_unit(), coding::shortest(rotationIn))));
    // An unknown status that got this far counts as not enabled.
    status.enabled = from.current_sdn_status() == STATUS_ENABLED;
    // An absent unit stays empty instead of being converted from protobuf's default.
    if (from.has_current_enabled_unit()) status.currentSdnUnit = DARESdnUnit::fromRawValue(from.current_enabled_unit());
    status.currentIp = from.current_ip();
    status.nextRotation = rotation;
    return status;
}

} // namespace kestovane
