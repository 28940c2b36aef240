/*
 * Runs the host's VPN client, one at a time, and turns results into the status numbers of the C
 * interface. The client sits in a shared slot from before its connect until it is stopped, so a
 * second connect is refused and other threads can find it. Calls that work on the client load a
 * shared pointer first, which keeps it alive even if another thread empties the slot. The
 * transport check and the MTU search need no client.
 */
#include "engine/api/VPNClient.h"

#include "engine/api/Logger.h"
#include "engine/api/VPNUtil.h"
#include "engine/http-client/PQSVerifyTransport.h"
#include "engine/vpn-client/mtuprobe/MtuProbe.h"
#include "engine/vpn-client/status/NetworkStatus.h"

#include <algorithm>
#include <cerrno>

using namespace engine::api;
using engine::vpn_client::Client;

namespace engine::api {

platform::Published<Client>& runningClient() {
    static platform::Published<Client> client;
    return client;
}

namespace {

// Kept per thread, so that connects on two threads don't overwrite each other's reason. It is set
// only when the client's own Connect fails; other failures leave it unknown.
thread_local EngineFailure lastFailure = EngineFailureUnknown;

/// The transports may have failed for several reasons: the first that fits tells the most.
EngineFailure failureOf(const platform::Error& error) {
    if (const auto* refusal = error.as<engine::control::Refusal>())
        return refusal->status == 401 || refusal->status == 403 ? EngineFailureCredentials : EngineFailureRefused;
    if (error.as<platform::http::UntrustedServer>()) return EngineFailureUntrusted;
    if (error.as<engine::http_client::UnprovenServer>()) return EngineFailureForeignRoot;
    const auto isReason = [&](int number) { return error.is(platform::posixError(number)); };
    // Tested before the silent server: if one transport found no network and another timed out,
    // the missing network is reported.
    if (isReason(ENETUNREACH)) return EngineFailureNoNetwork;
    const int unanswered[] = {ECONNREFUSED, ECONNRESET, EHOSTUNREACH, ETIMEDOUT};
    if (error.is(platform::ErrDeadlineExceeded) || std::ranges::any_of(unanswered, isReason))
        return EngineFailureNoAnswer;
    return EngineFailureUnknown;
}

/// The client's session becomes the host's connection, or the reason why not is logged.
bool connect(Client& client, const ConnectOptions& options, ConnectResponse& response) {
    auto data = contained([&] {
        // Set before Connect, so that the host also gets the events that occur during it.
        setEventHook(options.event_hook_cb);
        return client.Connect(parseConnectOptions(options));
    });
    if (!data) {
        HostLogger::Error("connect: {}", data.error().text());
        lastFailure = failureOf(data.error());
        return false;
    }
    if (auto filled = fillTunData(response, *data); !filled) {
        HostLogger::Error("parse route data: {}", filled.error().text());
        return false;
    }
    response.transport = static_cast<int>(client.AvailableTransport());
    return true;
}

// A failure is only logged, because the callers have settled their status by then.
void disconnect(Client& client) {
    if (auto disconnected = contained([&] { return client.Disconnect(); }); !disconnected)
        HostLogger::Error("disconnect: {}", disconnected.error().text());
}

/// For a client that failed. Another thread may have stopped it already, and even started the next one.
void dropClient(const std::shared_ptr<Client>& client) {
    // Replaces only while the slot still holds this very client, so a successor is never removed
    // by mistake.
    if (runningClient().replace(client, nullptr))
        disconnect(*client);
    else
        HostLogger::Warn("vpn client already stopped");
}

} // namespace

} // namespace engine::api

int VPNClientConnect(ConnectOptions options, ConnectResponse* response) {
    // Cleared first, so that a reason from an earlier connect can't be taken for this one's.
    lastFailure = EngineFailureUnknown;
    if (!response) {
        HostLogger::Error("response pointer is nil");
        return -1;
    }
    const auto made = contained([] { return std::make_shared<Client>(); });
    if (!made) {
        HostLogger::Error("connect: {}", made.error().text());
        return -1;
    }
    const std::shared_ptr<Client>& client = *made;
    // The slot is claimed before connecting. Of two threads that get here together, one finds it
    // empty and the other returns -2.
    if (!runningClient().replace(nullptr, client)) {
        HostLogger::Warn("vpn client already running");
        return -2;
    }
    if (!connect(*client, options, *response)) {
        // Disconnects while the slot is still taken, so no new client can start before this one is
        // down. The replace does nothing if another thread has emptied the slot meanwhile.
        disconnect(*client);
        runningClient().replace(client, nullptr);
        return -1;
    }
    // VPNClientDisconnect may have taken the client out while it was connecting, perhaps before
    // there was a session to end. So it is disconnected again here, and success isn't reported for
    // a client that nobody could reach any more.
    if (runningClient().load() != client) {
        HostLogger::Warn("vpn client disconnected while connecting");
        disconnect(*client);
        return -1;
    }
    return 1;
}

int VPNClientConnectFailure() { return lastFailure; }

int VPNClientReconnect(DynamicConnectionOptions options, bool full, ConnectResponse* response) {
    if (!response) {
        HostLogger::Error("response pointer is nil");
        return -1;
    }
    const auto client = runningClient().load();
    if (!client) {
        HostLogger::Warn("vpn client already stopped");
        return -3;
    }
    // Two layers: the outer one tells whether the reconnect worked, the inner one is empty when
    // the routing stays as it was.
    const auto data = contained([&] { return client->Reconnect(parseDynamicConnectionOptions(options), full); });
    if (!data) {
        HostLogger::Error("reconnect: {}", data.error().text());
        dropClient(client);
        return -1;
    }
    response->transport = static_cast<int>(client->AvailableTransport());
    // Only the transport has been written to the response; its addresses and MTU are untouched.
    if (!*data) return 1;
    if (auto filled = fillTunData(*response, **data); !filled) {
        HostLogger::Error("parse route data: {}", filled.error().text());
        // The new session can't be used without its addresses, so the client is stopped as after a
        // failed reconnect.
        dropClient(client);
        return -1;
    }
    return 2;
}

int VPNClientDisconnect() {
    // Taking the client out in one step lets only one of several callers disconnect it; the others
    // get -3.
    const auto client = runningClient().exchange(nullptr);
    if (!client) {
        HostLogger::Warn("vpn client already stopped");
        return -3;
    }
    disconnect(*client);
    return 1;
}

int IsNetworkAvailable() {
    const auto client = runningClient().load();
    if (!client) return -3;
    if (client->state() != engine::vpn_client::State::connected) return 3;
    const auto [internalAddress, tunName] = client->GetInternalAddressAndTunName();
    // The check needs both the address and the tunnel's name, so without either there is no
    // answer, which differs from "no network".
    if (internalAddress.empty() || tunName.empty()) return -1;
    const auto available = contained([&] { return engine::status::IsNetworkAvailable(internalAddress, tunName); });
    if (!available) {
        HostLogger::Error("nonet check: {}", available.error().text());
        return -1;
    }
    return *available ? 1 : 2;
}

int CheckSelfhealing(bool force) {
    const auto client = runningClient().load();
    if (!client) return -3;
    if (auto checked = contained([&] { return client->ForceSelfhealing(force); }); !checked) {
        HostLogger::Error("force selfheal: {}", checked.error().text());
        return -2;
    }
    return 0;
}

int CheckTransportAvailability(ConnectOptions options, TransportList* list) {
    const auto checked = contained([&] {
        setEventHook(options.event_hook_cb);
        const auto parsed = parseConnectOptions(options);
        return engine::vpn_client::CheckTransportAvailability(parsed.Dynamic.ServerHostname,
                                                              parsed.Dynamic.ServerAddress, parsed.ServerConnCallback);
    });
    // Single transports may fail while others answer, so a warning can be logged and the list
    // still be filled. If the check itself failed, its error takes the place of those failures.
    const platform::Result<> complete = checked ? checked->failures : platform::fail(checked.error());
    if (!complete) HostLogger::Warn("check transport availability: {}", complete.error().text());
    if (!list || !list->transports) return 0;
    // Set before the result is looked at, so after a failed check the host reads an empty list and
    // not an old count.
    list->count = 0;
    if (!checked) return 0;
    for (auto transport : checked->available) list->transports[list->count++] = static_cast<int>(transport);
    return 0;
}

// The callback gets the probe's sockets through connCallback, so a null one is allowed here too.
int DiscoverMTU(const char* address, int minimum, ConnCallback callback) {
    engine::mtuprobe::Options options;
    options.Min = minimum;
    options.ConnCallback = connCallback(callback);
    const auto mtu = engine::mtuprobe::DiscoverMTU(textOrEmpty(address), options);
    if (mtu) return *mtu;
    HostLogger::Error("discover mtu: {}", mtu.error().text());
    return -1;
}
