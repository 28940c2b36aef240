#pragma once
// Between the host's C records and the engine's own.

#include "engine/api/engine.h"
#include "engine/vpn-client/Options.h"
#include "platform/Outcome.h"

namespace engine::api {

using platform::contained; // the host may know no exceptions

/// From then on the host's hook gets the engine's events.
void setEventHook(Hook);
vpn_client::Options parseConnectOptions(const ConnectOptions&);
vpn_client::DynamicOptions parseDynamicConnectionOptions(const DynamicConnectionOptions&);
std::function<bool(int)> connCallback(ConnCallback);

platform::Result<> fillTunData(ConnectResponse&, const vpn_client::TunData&);

/// A null text is an empty one.
inline std::string textOrEmpty(const char* text) { return text ? text : ""; }

} // namespace engine::api
