#pragma once
// Between the host's C records and the engine's own.

#include "engine/api/engine.h"
#include "engine/vpn-client/Options.h"

namespace engine::api {

/// From then on the host's hook gets the engine's events.
void setEventHook(Hook);
vpn_client::Options parseConnectOptions(const ConnectOptions&);
vpn_client::DynamicOptions parseDynamicConnectionOptions(const DynamicConnectionOptions&);
std::function<bool(int)> connCallback(ConnCallback);

platform::Result<> fillTunData(ConnectResponse&, const vpn_client::TunData&);

/// A null text is an empty one.
inline std::string textOrEmpty(const char* text) { return text ? text : ""; }

/// For all that may start threads, which the system can refuse: the host may know no exceptions, so that one counts as
/// a failure like any other. `body` returns a Result.
template <class Body>
std::invoke_result_t<Body> contained(const Body& body) {
    try {
        return body();
    } catch (const std::exception& fault) {
        return platform::fail(fault.what());
    }
}

} // namespace engine::api
