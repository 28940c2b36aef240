#pragma once
// From the certificates that a server sent to a leaf that the pinned root vouches for.

#include "engine/certificates/Certificate.h"

#include <vector>

namespace engine::certificates {

/// The certificate whose common name is exactly `serverName`, then its issuer, that one's issuer, and so on, as
/// far as `certificates` go. They are linked by their key identifiers; no signature is checked here.
Result<std::vector<Certificate>> BuildChain(std::string_view serverName, const std::vector<Certificate>& certificates);

/// Checks every link from the root down and returns the leaf. `chain` must not be empty.
Result<Certificate> VerifyChain(const Certificate& root, std::vector<Certificate> chain, platform::Date now);

} // namespace engine::certificates
