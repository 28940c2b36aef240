/*
 * Runs a background task that looks at the session's rekey times on each tick and renews the key
 * when it is due. A renewal first gets a key from the server, then puts it into the device. Each
 * look holds the session update mutex to its end, so a light reconnect can't run in between.
 */
#include "engine/vpn-client/RekeyWorker.h"

#include "engine/log/Logger.h"
#include "engine/vpn-client/event/EventQueue.h"
#include "platform/Ticker.h"

namespace engine::vpn_client {

using event::Code;
using event::Notify;
using platform::fail;

namespace {

constexpr std::chrono::seconds period(60);
constexpr std::chrono::seconds retryDelay(15); // after a failure
constexpr std::chrono::seconds reserve(30);    // of the session's time, for a second attempt

void rekeyWorker(const Context& context, const RekeyTarget& target) {
    Notify(Code::rekeyProcessStarted);
    const auto isSettled = [&] {
        auto done = rekeySession(context, target);
        if (!done) log::Warn("rekey session: {}", done.error().text());
        return done.has_value();
    };
    // A failed look is repeated after 15 seconds, until one succeeds or the context ends. A look
    // that finds nothing to do counts as settled.
    platform::onEveryTick(context, period, [&] {
        while (!isSettled() && context.sleep(retryDelay)) continue;
    });
    Notify(Code::rekeyProcessFinished);
    log::Info("Rekey worker has been stopped");
}

/// The server has the new key once it has answered; if the device can't take it, only a new session helps.
Result<> renewKey(const Context& context, const RekeyTarget& target) {
    Result<SecretBytes> key = target.session.Rekey(context);
    if (!key) return fail(key.error());
    Result<> updated = target.updateEncryption(*key);
    // The next look then reports an expired session instead of asking for another key.
    if (!updated) target.session.MarkExpired(context.clock().date());
    return updated;
}

} // namespace

RekeyWorker::RekeyWorker(const Context& context, RekeyTarget target)
    : task_("rekey", context, [target = std::move(target)](const Context& running) { rekeyWorker(running, target); }) {}

Result<> rekeySession(const Context& context, const RekeyTarget& target) {
    std::lock_guard guard(target.sessionUpdateMux);
    const platform::Date now = context.clock().date();
    const std::int64_t next = target.session.NextRekeyTime();
    // Must come before the expiry tests: without a control client the deadline is 0 too, and
    // Expired would be true.
    if (next == 0) return {};
    // Looks 60 + 30 = 90 seconds ahead, and Expired takes off 15 more. With a deadline of 1000
    // this is true from 895 on, even if the key is due later.
    const bool nextLookIsTooLate = target.session.Expired(now + (period + reserve).count());
    if (static_cast<std::int64_t>(now.secondsSince1970) < next && !nextLookIsTooLate) return {};
    if (target.session.Expired(now)) {
        Notify(Code::sessionExpiredNeedReconnect);
        // Success here keeps the worker from retrying in 15 seconds; the event comes again with
        // the next tick.
        return {};
    }
    target.state = State::rekeying;
    Notify(Code::rekeyInitiated);
    Result<> renewed = renewKey(context, target);
    // Set after a failure too, so that the state doesn't stay at rekeying.
    target.state = State::connected;
    if (renewed)
        Notify(Code::rekeySuccess);
    else
        Notify(Code::rekeyFailure, renewed.error().text());
    return renewed;
}

} // namespace engine::vpn_client
