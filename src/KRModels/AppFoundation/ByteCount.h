#pragma once

#include <cstdint>
#include <string>

namespace kestovane {

/// A number of bytes for the user's eyes, 1,024 bytes to the kilobyte: "512 bytes", "12 KB", "1.0 MB", "1.50 GB".
std::string transferredDataText(std::int64_t bytes);

} // namespace kestovane
