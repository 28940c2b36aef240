#pragma once

#include "platform/Error.h"

#include <filesystem>

namespace platform::host {

/// The kernel's check that a packet came in where an answer to it would go out. In its strict form it drops what the
/// tunnel's servers send, as all answers would go into the tunnel; while that is up, the loose form is in force.
class SourceCheck {
public:
    /// The folder is for what ends with the machine's run, as the kernel's settings do.
    explicit SourceCheck(const std::filesystem::path& runFolder) : kept_(runFolder / "source-check") {}

    /// Changes nothing where the check is not strict.
    Result<> loosen();
    Result<> restore();

private:
    std::filesystem::path kept_; // the setting as it was
};

} // namespace platform::host
