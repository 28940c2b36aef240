#pragma once
// One VPN connection: opens its session, runs the device, renews keys, heals itself, reconnects, and ends.

#include "engine/vpn-client/DeviceManager.h"
#include "engine/vpn-client/RekeyWorker.h"
#include "engine/vpn-client/selfhealing/Service.h"
#include "platform/network/PathMonitor.h"

namespace engine::vpn_client {

/// Connected once, then reconnected as often as needed, then disconnected for good, before it is released. Safe from
/// any thread; an operation waits for the one before, and a disconnect cuts it short.
class Client {
public:
    explicit Client(const Context& context = Context());
    ~Client() { ctx_.cancel(); }

    Result<TunData> Connect(const Options&);

    /// A light reconnect tells the server of this computer's new address and returns nothing. A full one opens another
    /// session: when asked for, when the session has expired, or when server, transport or link MTU change.
    Result<std::optional<TunData>> Reconnect(const DynamicOptions&, bool full);

    Result<> Disconnect();

    /// One self-healing check, now.
    Result<> ForceSelfhealing(bool force);
    struct AddressAndName {
        std::string internalAddress;
        std::string tunName;
    };
    /// Both empty without a session.
    AddressAndName GetInternalAddressAndTunName() const;

    State state() const { return state_; }
    TransportType AvailableTransport() const { return session_.AvailableTransport(); }
    deviceManager& device() { return device_; }

private:
    Result<TunData> connect(Options);
    Result<SecretBytes> openSession(Options&);
    Result<std::optional<TunData>> reconnect(const Options&, bool full);
    bool needFullReconnect(const Options& inForce, const DynamicOptions& wanted) const;
    Result<> lightReconnect();
    Result<TunData> fullReconnect(Options);
    Result<> useNewSession(const Options&, const Session&, const SecretBytes& key);
    void startRekeying();
    void followPath();
    void enableSelfhealing();
    Result<> startSelfhealing();
    void disableSelfhealing();

    const Context ctx_;
    std::mutex operationMux_; // held by Connect, Reconnect and Disconnect
    std::mutex sessionUpdateMux_; // held by a light reconnect and by a rekey step; taken second
    std::atomic<State> state_ = State::idle;
    platform::Published<const Options> opts_;
    platform::Published<selfhealing::Service> selfhealing_;
    sessionManager session_;
    deviceManager device_;
    std::optional<RekeyWorker> rekey_; // uses the others
    platform::Queue pathQueue_;
    std::unique_ptr<platform::PathMonitor> pathMonitor_;
};

/// The control transports over which the server answers, in the order of the answers.
struct TransportAvailability {
    std::vector<TransportType> available;
    Result<> failures; // of the others
};
TransportAvailability CheckTransportAvailability(const std::string& serverHostname, const std::string& serverAddress,
                                                 const std::function<bool(int)>& hook);

} // namespace engine::vpn_client
