#pragma once

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <filesystem>

namespace kestovane {

/// Where databases of the application group lie.
std::filesystem::path defaultDatabaseDirectoryURL();
/// Where the frameworks' log files lie.
std::filesystem::path logsDirectoryURL();

/// Closes the file, and tells when the system could not write all of it.
platform::Result<> releaseFile(platform::Descriptor);

} // namespace kestovane
