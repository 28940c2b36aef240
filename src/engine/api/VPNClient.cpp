#include "engine/api/VPNClient.h"

#include "engine/api/Logger.h"
#include "engine/api/VPNUtil.h"
#include "engine/vpn-client/mtuprobe/MtuProbe.h"
#include "engine/vpn-client/status/NetworkStatus.h"

using namespace engine::api;
using engine::vpn_client::Client;

namespace engine::api {

platform::Published<Client>& runningClient() {
    static platform::Published<Client> client;
    return client;
}

namespace {

/// The client's session becomes the host's connection, or the reason why not is logged.
bool connect(Client& client, const ConnectOptions& options, ConnectResponse& response) {
    setEventHook(options.event_hook_cb);
    auto data = client.Connect(parseConnectOptions(options));
    if (!data) {
        HostLogger::Error("connect: {}", data.error().text());
        return false;
    }
    if (auto filled = fillTunData(response, *data); !filled) {
        HostLogger::Error("parse route data: {}", filled.error().text());
        return false;
    }
    response.transport = static_cast<int>(client.AvailableTransport());
    return true;
}

/// For a client that failed. Another thread may have stopped it already, and even started the next one.
void stop(const std::shared_ptr<Client>& client) {
    if (runningClient().replace(client, nullptr))
        client->Disconnect();
    else
        HostLogger::Warn("vpn client already stopped");
}

} // namespace

} // namespace engine::api

int VPNClientConnect(ConnectOptions options, ConnectResponse* response) {
    if (!response) {
        HostLogger::Error("response pointer is nil");
        return -1;
    }
    const auto client = std::make_shared<Client>();
    if (!runningClient().replace(nullptr, client)) {
        HostLogger::Warn("vpn client already running");
        return -2;
    }
    if (!connect(*client, options, *response)) {
        client->Disconnect();
        runningClient().replace(client, nullptr);
        return -1;
    }
    if (runningClient().load() != client) {
        HostLogger::Warn("vpn client disconnected while connecting");
        client->Disconnect();
        return -1;
    }
    return 1;
}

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
    const auto data = client->Reconnect(parseDynamicConnectionOptions(options), full);
    if (!data) {
        HostLogger::Error("reconnect: {}", data.error().text());
        stop(client);
        return -1;
    }
    response->transport = static_cast<int>(client->AvailableTransport());
    if (!*data) return 1;
    if (auto filled = fillTunData(*response, **data); !filled) {
        HostLogger::Error("parse route data: {}", filled.error().text());
        stop(client);
        return -1;
    }
    return 2;
}

int VPNClientDisconnect() {
    const auto client = runningClient().exchange(nullptr);
    if (!client) {
        HostLogger::Warn("vpn client already stopped");
        return -3;
    }
    if (auto disconnected = client->Disconnect(); !disconnected)
        HostLogger::Error("disconnect: {}", disconnected.error().text());
    return 1;
}

int IsNetworkAvailable() {
    const auto client = runningClient().load();
    if (!client) return -3;
    if (client->state() != engine::vpn_client::State::connected) return 3;
    const auto [internalAddress, tunName] = client->GetInternalAddressAndTunName();
    if (internalAddress.empty() || tunName.empty()) return -1;
    const auto available = engine::status::IsNetworkAvailable(internalAddress, tunName);
    if (!available) {
        HostLogger::Error("nonet check: {}", available.error().text());
        return -1;
    }
    return *available ? 1 : 2;
}

int CheckSelfhealing(bool force) {
    const auto client = runningClient().load();
    if (!client) return -3;
    if (auto checked = client->ForceSelfhealing(force); !checked) {
        HostLogger::Error("force selfheal: {}", checked.error().text());
        return -2;
    }
    return 0;
}

int CheckTransportAvailability(ConnectOptions options, TransportList* list) {
    setEventHook(options.event_hook_cb);
    const auto parsed = parseConnectOptions(options);
    const auto [available, failures] = engine::vpn_client::CheckTransportAvailability(
        parsed.Dynamic.ServerHostname, parsed.Dynamic.ServerAddress, parsed.ServerConnCallback);
    if (!failures) HostLogger::Warn("check transport availability: {}", failures.error().text());
    if (!list || !list->transports) return 0;
    list->count = 0;
    for (auto transport : available) list->transports[list->count++] = static_cast<int>(transport);
    return 0;
}

int DiscoverMTU(const char* address, int minimum, ConnCallback callback) {
    engine::mtuprobe::Options options;
    options.Min = minimum;
    options.ConnCallback = connCallback(callback);
    const auto mtu = engine::mtuprobe::DiscoverMTU(textOf(address), options);
    if (mtu) return *mtu;
    HostLogger::Error("discover mtu: {}", mtu.error().text());
    return -1;
}
