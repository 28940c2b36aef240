#pragma once

#include "peer/authority/Authority.h"

namespace peer {

/// The authority that this build made, whose pinned root the engine carries. A program that calls this also trusts
/// its TLS root, and no other one, from before `main` on.
const Authority& buildAuthority();

} // namespace peer
