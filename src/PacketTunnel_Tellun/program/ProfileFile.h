#pragma once

#include "coding/Json.h"
#include "platform/host/TunnelHost.h"

#include <filesystem>

namespace kestovane {

/// A VPN profile that a person has written:
///
///     {
///       "username": "alice",
///       "password": "…",
///       "providerConfiguration": { "server_hostname": "…", "server_timeout": 10, "worker_count": 1, … },
///       "webContentBlockerAccount": { "username": "…", "password": "…" },       optional
///       "startOptions": { "is_wcb_enabled": true, "wcb_initial_categories": 1 }  optional
///     }
class ProfileFile {
public:
    /// The first mistake is reported with its key, its value, unless that is secret, and what was expected. A file that
    /// others may read is refused: it holds passwords.
    static platform::Result<ProfileFile> read(const std::filesystem::path& file);

    /// Whether the VPN is to come back by itself when it is lost.
    bool isOnDemand() const;

    /// Puts the passwords into the keychain; the profile that comes back holds references to them.
    platform::Result<platform::host::TunnelProfile> install() const;

private:
    explicit ProfileFile(coding::Json json) : json_(std::move(json)) {}
    coding::Json json_; // checked
};

} // namespace kestovane
