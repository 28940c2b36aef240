#pragma once
// Watches whether the tunnel carries anything. When it seems dead, the service finds the server address to reconnect
// to and reports it as an event; the host decides.

#include "engine/vpn-client/event/EventQueue.h"
#include "engine/vpn-client/selfhealing/Client.h"
#include "engine/vpn-models/TransportType.h"

namespace engine::selfhealing {

struct ServiceOptions {
    int port = 0;
    int timeout = 0; // seconds of a request to the service
    std::string sourceIP; // the session's internal address
    std::string networkInterfaceName;
    std::string serviceHostname;
    int checkInterval = 0; // seconds; 0 or less: only when asked
    std::string serviceAddress;
    std::string currentAddress; // of the VPN server in use
    std::string target;         // its host name
    SocketHook connCB;
    vpn_models::TransportType transportType = vpn_models::TransportType::any;
};

/// Belongs to one connection of the client, and is closed before the next one. Safe from any thread.
class Service {
public:
    static Result<std::shared_ptr<Service>> NewSelfhealingInstance(ServiceOptions options,
                                                                   const Context& context = Context());
    ~Service() { Close(); }

    /// Fails when nothing answers through the tunnel.
    Result<> CheckForHeal();

    /// Looks for an address to reconnect to and reports the outcome. Unless forced, it is only the current server's.
    Result<> selfheal(bool force);

    /// Cuts a check under way short. No event follows, but for the end of the periodic checks.
    void Close() { context_.cancel(); }

private:
    Service(ServiceOptions options, std::unique_ptr<Client> client, const Context& context)
        : options_(std::move(options)), client_(std::move(client)), context_(context.withCancel()) {}
    struct Finding {
        event::Code code = event::Code::selfhealingFailure;
        std::string address;
        Result<> result;
    };
    Finding checkSelfheal(bool force);
    void checkLoop();
    void checkFiveTimes();

    const ServiceOptions options_;
    const std::unique_ptr<Client> client_;
    const Context context_;
    std::mutex mux_; // one check at a time
    platform::Task<> loop_;
};

} // namespace engine::selfhealing
