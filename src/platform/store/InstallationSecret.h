#pragma once
// Random secrets that an installation makes for itself, in place of keys built into the program. Whoever encrypts
// something at rest takes its key from here.

#include "platform/Error.h"
#include "platform/SecretBytes.h"

#include <filesystem>

namespace platform::store {

/// The secret of that name, made at its first use: the same `size` bytes for every process and every later call. Only
/// the user that runs them can read it. Safe from any thread, also when several processes ask for a new one at once.
Result<SecretBytes> installationSecret(const std::string& name, std::size_t size);
/// One that is kept in a folder of the caller's own, which becomes readable by its user only.
Result<SecretBytes> installationSecret(const std::filesystem::path& folder, const std::string& name, std::size_t size);

} // namespace platform::store
