#pragma once

#include "platform/Error.h"
#include "platform/tunnel/NetworkSettings.h"

#include <filesystem>

namespace platform::host {

/// The machine's list of DNS servers, replaced while the tunnel is up. All that is needed to bring the original back
/// is kept in files, so that any process can do it. For one thread at a time.
class ResolverFile {
public:
    /// `file` may be a symbolic link, or a mount that can only be written in place. `keepFolder` is for root only.
    ResolverFile(std::filesystem::path file, std::filesystem::path keepFolder);

    /// Settings without servers restore the original.
    Result<> use(const std::optional<tunnel::DnsSettings>&);
    /// Brings back the original to the byte; one that somebody else has written meanwhile stays. Nothing to restore is
    /// a success.
    Result<> restore();
    /// Takes the file back after somebody else, a DHCP client say, has written it: theirs is then the original.
    Result<> reclaim();

private:
    bool isOurs() const;
    Result<> keepOriginal();
    Result<> write(const std::string& content);

    std::filesystem::path file_, original_, ours_;
};

} // namespace platform::host
