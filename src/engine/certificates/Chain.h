#pragma once
// From the certificates that a server sent to a leaf that the pinned root vouches for.

#include "engine/certificates/Certificate.h"

#include <vector>

namespace engine::certificates {

/// A leaf, then its issuer, that one's issuer, and so on.
using Chain = std::vector<Certificate>;

/// A chain for each certificate whose common name is exactly `serverName`, as far up as `certificates` go: while a
/// server's certificate is being renewed, there may be several. They are linked by their key identifiers; no signature
/// is checked here.
Result<std::vector<Chain>> BuildChains(std::string_view serverName, const std::vector<Certificate>& certificates);

/// Checks every link from the root down and returns the leaf. `chain` must not be empty.
Result<Certificate> VerifyChain(const Certificate& root, Chain chain, platform::Date now);

} // namespace engine::certificates
