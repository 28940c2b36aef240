#pragma once
// Renews a session's key on the server's schedule and reports each step as an event. The client starts one with
// each new session and ends it before it touches the session again.

#include "engine/vpn-client/SessionManager.h"
#include "platform/Task.h"

namespace engine::vpn_client {

/// The client's connection state, as the host's network check reads it.
enum class State : std::int32_t { idle = 0, connecting = 1, connected = 2, reconnecting = 3, rekeying = 4 };

/// What a rekey step shares with the client that owns it; all of it outlives the worker.
struct RekeyTarget {
    sessionManager& session;
    std::mutex& sessionUpdateMux; // held for a whole step, as by a light reconnect
    std::atomic<State>& state;
    /// Puts the new key into the device.
    std::function<Result<>(const SecretBytes& key)> updateEncryption;
};

/// Looks once a minute whether a new key is due, and sooner again after a failure.
class RekeyWorker {
public:
    /// Runs until it is released or `context` ends. Releasing it cancels a request under way and waits for the end.
    RekeyWorker(const Context& context, RekeyTarget target);

private:
    platform::Task<> task_;
};

/// One look: does nothing before the key is due, unless it would have expired by the next one; reports a session that
/// has expired, or renews the key.
Result<> rekeySession(const Context&, const RekeyTarget&);

} // namespace engine::vpn_client
