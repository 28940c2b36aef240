#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The kind of location that a server serves.
CODING_ENUM(KRClusterType, std::string_view, (generic, "generic"), (static_, "static"), (double_, "double"),
            (transit, "transit"), (exit, "exit"), (obfuscated, "obfuscated"), (dedicatedIp, "dedicated_ip"),
            (region, "region"), (skyvaLine, "skyva_line"))

} // namespace kestovane
