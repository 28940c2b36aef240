#pragma once

#include "platform/Bytes.h"
#include "platform/Error.h"

#include <filesystem>

namespace platform {

/// All of it; nothing is no failure.
Result<Bytes> contentOf(const std::filesystem::path& file);

} // namespace platform
