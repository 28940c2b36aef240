#pragma once

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRABTest.h"

namespace kestovane::Endpoint::Experiment {

/// The experiments that this user and device take part in.
Operation<std::vector<KRABTest>> getAbTests(const std::optional<std::string>& userId, bool ignoreCache);

} // namespace kestovane::Endpoint::Experiment
