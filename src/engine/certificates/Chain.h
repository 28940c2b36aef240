#pragma once
// From the certificates that a server sent to a leaf that the pinned root vouches for.

#include "engine/certificates/Certificate.h"

#include <vector>

namespace engine::certificates {

/// A leaf, then its issuer, that one's issuer, and so on.
using Chain = std::vector<Certificate>;

/// The chains from each certificate whose common name is exactly `serverName`, as far up as `certificates` go. There
/// are several while a certificate is being renewed, the server's own or an issuer's: the old one and the new one may
/// have the same key. They are linked by their key identifiers; no signature is checked here.
Result<std::vector<Chain>> BuildChains(std::string_view serverName, const std::vector<Certificate>& certificates);

/// Checks every link from the root down and returns the leaf. `chain` must not be empty.
Result<Certificate> VerifyChain(const Certificate& root, Chain chain, platform::Date now);

} // namespace engine::certificates
