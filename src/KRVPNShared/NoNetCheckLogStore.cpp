/*
 * Stores rounds of network checks as lines of a CSV file and computes a session's statistics from
 * them. `append` adds one line and `write` replaces the whole file, both with the text from
 * `line`; `aggregateStats` feeds the lines to `Summary`, which counts rounds and pings and leaves
 * bursts to `VPNNoNetTelemetry`. The column order is the contract between the two sides. Methods
 * that read or change the file hold `mutex_`; `fileExists` takes no lock, so `aggregateStats` can
 * call it while holding one.
 */
#include "KRVPNShared/NoNetCheckLogStore.h"

#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/Timestamp.h"
#include "coding/IsoDate.h"
#include "platform/Bundle.h"
#include "platform/Descriptor.h"
#include "platform/Number.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fcntl.h>
#include <fstream>
#include <numeric>

namespace kestovane {

namespace fs = std::filesystem;
using platform::Descriptor;
using platform::fail;
using platform::lastPosixError;
using platform::Result;

const platform::Error NoNetCheckLogStoreError::noRecordsFound{"No NoNet check records found"};
const platform::Error NoNetCheckLogStoreError::logsDirectoryUnavailable{"Logs directory unavailable"};

namespace {

// A line ends where the next one begins, so the file never ends with a line feed.
constexpr std::string_view header = "ts,cf_packet_loss_pct,cf_latency_ms,g_packet_loss_pct,g_latency_ms,"
                                    "api_packet_loss_pct,api_latency_ms,nonet_burst_counter";
// The time, a loss and a latency for each of three destinations, and the counter: 1 + 3 * 2 + 1.
// It must change together with the header and the destinations.
constexpr std::size_t columnCount = 8;
// In the order of the header's column pairs, which `line` relies on.
constexpr VPNNoNetCheckDestination destinations[] = {
    VPNNoNetCheckDestination::cloudflare, VPNNoNetCheckDestination::google, VPNNoNetCheckDestination::kestovaneApi};
constexpr std::int64_t destinationCount = std::size(destinations);

/// "2024-05-01T10:20:30.123Z"
std::string timestampText(double secondsSince1970) {
    // Rounded to whole milliseconds before the seconds are split off, so the fraction stays below
    // 1000: 9.9996 gives second 10 and fraction 0, not second 9 and fraction 1000.
    const double milliseconds = std::round(secondsSince1970 * 1000), seconds = std::floor(milliseconds / 1000);
    std::string text = coding::isoText({seconds});
    // The added 1000 keeps leading zeros: 7 becomes "1007", and without its first digit "007".
    const auto fraction = std::to_string(1000 + static_cast<int>(milliseconds - seconds * 1000));
    return text.replace(text.size() - 1, 1, "." + fraction.substr(1) + "Z");
}

std::string line(const VPNNoNetCheckRecord& record) {
    // With the line feed in front, a new line starts afresh even when the one before it was cut
    // off.
    std::string text = "\n" + timestampText(record.timestamp);
    for (VPNNoNetCheckDestination destination : destinations) {
        const auto result = record.result(destination);
        // The commas are written even without a value, so that the columns keep their places. Loss
        // 0 at 12 ms, loss 100 without latency, no third result and counter 3 give "0,12,100,,,,3"
        // after the time.
        text += "," + (result ? std::to_string(result->packetLossPct) : "");
        text += "," + (result && result->latencyMs ? std::to_string(*result->latencyMs) : "");
    }
    return text + "," + std::to_string(record.burstCounter);
}

// Takes over the descriptor, so the file is closed on return. A short write counts as a failure
// and is not continued.
Result<> writeAll(Descriptor file, std::string_view text) {
    const ssize_t written = ::write(file.get(), text.data(), text.size());
    if (written < 0) return fail(lastPosixError("write network check log"));
    if (static_cast<std::size_t>(written) != text.size()) return fail("write network check log: no room");
    return {};
}

/// Whatever happens meanwhile, the file is the old or the new one.
Result<> replace(const fs::path& path, std::string_view text) {
    // In the same folder as the file, because a rename can't cross file systems.
    const fs::path temporary = path.string() + ".new";
    Descriptor file(::open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file) return fail(lastPosixError("create " + temporary.string()));
    Result<> written = writeAll(std::move(file), text);
    // Only after a complete write, and with the file closed by `writeAll`. After any failure the
    // temporary file is removed and the old one stays.
    if (written && ::rename(temporary.c_str(), path.c_str()) != 0)
        written = fail(lastPosixError("replace " + path.string()));
    if (!written) ::unlink(temporary.c_str());
    return written;
}

// The caller must hold `mutex_`.
Result<> ensureExists(const fs::path& path) {
    std::error_code ignored;
    return fs::exists(path, ignored) ? Result<>() : replace(path, header);
}

/// The first columns of a line; nothing when it has fewer.
std::optional<std::array<std::string_view, columnCount>> columns(std::string_view line) {
    // The fields are views into `line` and last no longer than its text.
    std::array<std::string_view, columnCount> fields;
    for (std::size_t i = 0; i < columnCount; ++i) {
        const std::size_t comma = line.find(',');
        // Only the last field may lack a comma after it: "time,0,12" stops at its third field and
        // gives nothing. Columns beyond the eighth are ignored.
        if (comma == line.npos && i + 1 < columnCount) return std::nullopt;
        fields[i] = line.substr(0, comma);
        line.remove_prefix(comma == line.npos ? line.size() : comma + 1);
    }
    return fields;
}

std::optional<std::int64_t> average(std::span<const std::int64_t> values) {
    if (values.empty()) return std::nullopt;
    // A half is rounded away from zero: 10 and 11 average to 11.
    return std::llround(std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size()));
}

/// Of an odd number of values the middle one, else the average of the two there.
std::optional<std::int64_t> median(std::vector<std::int64_t> values) {
    std::ranges::sort(values);
    const std::size_t count = values.size();
    // Four values take two from index 1, so 10, 20, 30, 40 give 25; five take one from index 2.
    // The test for zero comes first because `count - 1` would wrap around.
    return count == 0 ? std::nullopt : average(std::span(values).subspan((count - 1) / 2, 2 - count % 2));
}

/// What the lines add up to.
class Summary {
public:
    void add(std::string_view line) {
        const auto fields = columns(line);
        if (!fields) return;
        std::int64_t failed = 0;
        std::vector<std::int64_t> latencies;
        // Visits the loss columns 1, 3 and 5, each with its latency to the right, and stops before
        // the counter in column 7.
        for (std::size_t i = 1; i + 1 < columnCount; i += 2) {
            // Only a loss of exactly 100 is a failed ping; 99 or an empty cell is not.
            failed += platform::signedNumberIn<std::int64_t>((*fields)[i]) == 100;
            if (auto latency = platform::signedNumberIn<std::int64_t>((*fields)[i + 1])) latencies.push_back(*latency);
        }
        ++stats_.roundCount;
        // One destination that did not fail is enough for a successful round.
        stats_.successfulRoundCount += failed < destinationCount;
        stats_.totalPingCount += destinationCount;
        stats_.failedPingCount += failed;
        // A round of unknown time ends a burst, as one without pings does.
        const auto date = getDateFromTimestamp(fields->front());
        if (date) stats_.lastCheckTimestamp = date->secondsSince1970;
        bursts_.trackRound(date ? date->secondsSince1970 : 0, date ? destinationCount : 0, failed, latencies);
    }

    // Uses the summary up, as the samples are moved out of it; hence only for an rvalue.
    Result<NoNetCheckSessionStats> stats() && {
        // Also keeps the loss below from dividing by zero.
        if (stats_.roundCount == 0) return fail(NoNetCheckLogStoreError::noRecordsFound);
        // Must come before the median, which takes the samples away.
        stats_.averageLatencyMs = average(bursts_.latencySamplesMs);
        stats_.medianLatencyMs = median(std::move(bursts_.latencySamplesMs));
        // Two rounds have six pings; one failure among them gives 16.7, rounded to 17.
        stats_.packetLossPct = std::llround(100.0 * static_cast<double>(stats_.failedPingCount) /
                                            static_cast<double>(stats_.totalPingCount));
        stats_.burstEventCount = bursts_.burstEventCount;
        stats_.lastBurstStartTimestamp = bursts_.lastBurstStartTimestamp;
        stats_.lastBurstEndTimestamp = bursts_.lastBurstEndTimestamp;
        stats_.lastBurstFailureCount = bursts_.lastBurstFailureCount;
        return stats_;
    }

private:
    NoNetCheckSessionStats stats_;
    VPNNoNetTelemetry bursts_;
};

} // namespace

std::optional<fs::path> NoNetCheckLogStore::logsDirectoryURL() const {
    const auto container = DiagLog::sharedContainerDirectory();
    if (!container) return std::nullopt;
    (void)platform::folders::make(*container / "logs"); // who writes there hears of a failure
    return *container / "logs";
}

Result<> NoNetCheckLogStore::startSession(const Path& in) {
    std::lock_guard guard(mutex_);
    return replace(persistedFileURL(in), header);
}

Result<> NoNetCheckLogStore::ensureFileExists(const Path& in) {
    std::lock_guard guard(mutex_);
    return ensureExists(persistedFileURL(in));
}

Result<> NoNetCheckLogStore::append(const VPNNoNetCheckRoundResult& round, std::int64_t burstCounter, const Path& in) {
    // Made before the lock is taken, so that others wait only for the file work.
    const std::string text = line({round.timestamp, round.results, burstCounter});
    const Path path = persistedFileURL(in);
    std::lock_guard guard(mutex_);
    if (auto exists = ensureExists(path); !exists) return exists;
    // Without `O_CREAT`, so no file without a header can begin here; `ensureExists` has just seen
    // to the file.
    Descriptor file(::open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    if (!file) return fail(lastPosixError("open " + path.string()));
    return writeAll(std::move(file), text);
}

Result<NoNetCheckSessionStats> NoNetCheckLogStore::aggregateStats(const Path& from) {
    std::lock_guard guard(mutex_);
    if (!fileExists(from)) return fail(NoNetCheckLogStoreError::noRecordsFound);
    std::ifstream file(persistedFileURL(from));
    if (!file) return fail(lastPosixError("open network check log"));
    Summary summary;
    std::string text;
    // Skipped without a look at its columns.
    std::getline(file, text); // the header
    while (std::getline(file, text)) summary.add(text);
    // The loop ends in the same way at the file's end and on a read error; only the latter may not
    // pass for a complete result.
    if (file.bad()) return fail(lastPosixError("read network check log"));
    return std::move(summary).stats();
}

Result<fs::path> NoNetCheckLogStore::write(const std::vector<VPNNoNetCheckRecord>& records, const Path& to) {
    if (records.empty()) return fail(NoNetCheckLogStoreError::noRecordsFound);
    std::string text(header);
    for (const VPNNoNetCheckRecord& record : records) text += line(record);
    std::lock_guard guard(mutex_);
    if (auto written = replace(persistedFileURL(to), text); !written) return fail(written.error());
    return persistedFileURL(to);
}

bool NoNetCheckLogStore::fileExists(const Path& in) const {
    std::error_code ignored;
    return fs::exists(persistedFileURL(in), ignored);
}

bool NoNetCheckLogStore::hasRecords(const Path& in) {
    std::lock_guard guard(mutex_);
    std::error_code error;
    const auto size = fs::file_size(persistedFileURL(in), error);
    // A new file holds exactly the header, so any further byte counts as a record. A missing file
    // sets the error and has none.
    return !error && size > header.size();
}

void NoNetCheckLogStore::removePersistedFile(const Path& in) {
    std::lock_guard guard(mutex_);
    std::error_code ignored;
    // A missing file is no error, and a failure to remove one is not reported.
    fs::remove(persistedFileURL(in), ignored);
}

} // namespace kestovane
