#pragma once

#include "engine/vpn-client/Client.h"

namespace engine::api {

/// The one that runs, or none. From its connect on, until it is disconnected.
platform::Published<vpn_client::Client>& runningClient();

} // namespace engine::api
