#pragma once
// How the service is reached where it is restricted.

#include "coding/Record.h"

#include <string>
#include <vector>

namespace kestovane {

/// An API host that has been found to answer, and the passphrase that came with it.
struct UnrestrictedHostResolution {
    std::string hostname;
    std::string serverIPDecryptKey; // for the addresses of entry servers
    CODING_RECORD(UnrestrictedHostResolution, hostname, serverIPDecryptKey)
};

namespace RestrictedIPDecryptor {
/// The addresses of entry servers, opened with the passphrase in the settings. What can't be opened, or is no address,
/// is left out; without a passphrase there are none.
std::vector<std::string> getDecryptedEntryIPValue(const std::vector<std::string>& from);
} // namespace RestrictedIPDecryptor

} // namespace kestovane
