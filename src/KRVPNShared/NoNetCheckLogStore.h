#pragma once
// The rounds of a session's network checks as a CSV file, and their summary read back from it.

#include "KRModels/connection/VPNNoNetTelemetry.h"

#include <filesystem>
#include <mutex>

namespace kestovane {

struct NoNetCheckLogStoreError {
    static const platform::Error noRecordsFound, logsDirectoryUnavailable;
};

/// All paths that it is given are those of the folder with the file.
class NoNetCheckLogStoreProtocol {
public:
    using Path = std::filesystem::path;

    virtual ~NoNetCheckLogStoreProtocol() = default;

    /// The usual folder, made when it is missing; nothing when the programs share none.
    virtual std::optional<Path> logsDirectoryURL() const = 0;

    /// Begins an empty file in place of any other.
    virtual platform::Result<> startSession(const Path& in) = 0;
    virtual platform::Result<> ensureFileExists(const Path& in) = 0;
    virtual platform::Result<> append(const VPNNoNetCheckRoundResult& round, std::int64_t burstCounter,
                                      const Path& in) = 0;
    /// What can't be read of the file does not count. Fails with `noRecordsFound` when nothing is left.
    virtual platform::Result<NoNetCheckSessionStats> aggregateStats(const Path& from) = 0;
    /// Replaces the file by one of these records, of which there must be any, and returns its path.
    virtual platform::Result<Path> write(const std::vector<VPNNoNetCheckRecord>& records, const Path& to) = 0;

    virtual Path persistedFileURL(const Path& in) const = 0;
    virtual bool fileExists(const Path& in) const = 0;
    virtual bool hasRecords(const Path& in) = 0;
    virtual void removePersistedFile(const Path& in) = 0;
};

/// Safe from any thread; a file belongs to one store at a time. A line that was cut off by the program's end costs
/// that line alone.
class NoNetCheckLogStore final : public NoNetCheckLogStoreProtocol {
public:
    static constexpr const char* fileName = "nonet_check_log.csv";

    std::optional<Path> logsDirectoryURL() const override;
    platform::Result<> startSession(const Path& in) override;
    platform::Result<> ensureFileExists(const Path& in) override;
    platform::Result<> append(const VPNNoNetCheckRoundResult& round, std::int64_t burstCounter,
                              const Path& in) override;
    platform::Result<NoNetCheckSessionStats> aggregateStats(const Path& from) override;
    platform::Result<Path> write(const std::vector<VPNNoNetCheckRecord>& records, const Path& to) override;
    Path persistedFileURL(const Path& in) const override { return in / fileName; }
    bool fileExists(const Path& in) const override;
    bool hasRecords(const Path& in) override;
    void removePersistedFile(const Path& in) override;

private:
    std::mutex mutex_; // held by whoever uses the file
};

} // namespace kestovane
