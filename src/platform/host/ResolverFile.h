#pragma once

#include "platform/Error.h"
#include "platform/network/ResolverOriginal.h"
#include "platform/tunnel/NetworkSettings.h"

#include <filesystem>

namespace platform::host {

/// The machine's list of DNS servers, replaced while the tunnel is up. The original is kept in the file itself, so any
/// process can bring it back, at any time. For one thread at a time.
///
/// Others write the file too, and some of them in place: they empty it first. So it is only read and written while
/// nobody else has it open.
class ResolverFile {
public:
    /// `file` may be a symbolic link, or a mount that can only be written in place.
    explicit ResolverFile(std::filesystem::path file) : file_(std::move(file)) {}

    /// Settings without servers restore the original.
    Result<> use(const std::optional<tunnel::DnsSettings>&);
    /// Brings back the original to the byte; one that somebody else has written meanwhile stays. Nothing to restore is
    /// a success.
    Result<> restore();
    /// Takes the file back after somebody else, a DHCP client say, has written it: theirs is then the original. False
    /// while they are still at it: to be called again soon.
    Result<bool> reclaim();

private:
    const std::filesystem::path file_;
    std::string servers_; // the lines that shall be there; empty when the file is not ours
    ResolverOriginal original_; // should somebody remove the file
    bool wasMissing_ = false;
};

} // namespace platform::host
