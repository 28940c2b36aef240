#pragma once

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <filesystem>
#include <functional>

namespace platform::host {

/// Sees to it that only one tunnel runs, and that its settings are taken back however its process ends: a small second
/// process waits for that end.
class Guard {
public:
    /// Must come before the process starts a thread. `undo` runs here, for what an earlier process has left, and in the
    /// second process after this one has ended; it must do no harm when there is nothing to undo. Fails when a tunnel
    /// runs already.
    static Result<Guard> start(const std::filesystem::path& lockFile, const std::function<Result<>()>& undo);
    /// Only runs `undo`, unless a tunnel is up.
    static Result<> tidyUp(const std::filesystem::path& lockFile, const std::function<Result<>()>& undo);

private:
    explicit Guard(Descriptor life) : life_(std::move(life)) {}
    Descriptor life_; // closes with this process
};

} // namespace platform::host
