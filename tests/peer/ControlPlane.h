#pragma once

#include "peer/HttpServer.h"
#include "peer/Sessions.h"

namespace peer {

/// Answers /connect, /rekey, /update, /disconnect and /check. `sessions` must outlive it.
Service controlPlane(Sessions& sessions);

/// Answers /selfheal with the addresses that `settings` has for the host asked about.
struct SelfHealingSettings {
    std::map<std::string, std::vector<std::string>> addresses; // by host name
    CODING_RECORD(SelfHealingSettings, addresses)
};
Service selfHealingService(const Adjustable<SelfHealingSettings>& settings);

} // namespace peer
