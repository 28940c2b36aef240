#include "KRLog/RollingFile.h"

#include "KRLog/LogDate.h"
#include "KRLog/LogWriter.h"
#include "platform/Bundle.h"
#include "platform/Descriptor.h"
#include "platform/Promise.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <tuple>

namespace kestovane {

namespace fs = std::filesystem;

// What is not constant belongs to the writer's thread.
struct RollingFile::State {
    State(LogFilePolicy policy, platform::Clock& clock) : policy(std::move(policy)), clock(clock) {}

    const LogFilePolicy policy;
    platform::Clock& clock;
    platform::Descriptor file; // none while no file is open; with its path and its age
    fs::path path;
    platform::Date begun;

    void append(std::string_view line);
    bool prepare();
    bool isUsable() const;
    bool reopenNewest();
    bool openNew();
    void removeOldFiles() const;

    bool isLogFile(const fs::path&) const;
    std::vector<fs::path> files() const;
    std::vector<fs::path> sortedFiles() const;
};

// MARK: writing

void RollingFile::State::append(std::string_view line) {
    if (!prepare()) return;
    while (!line.empty()) {
        ssize_t count = ::write(file.get(), line.data(), line.size());
        if (count > 0)
            line.remove_prefix(static_cast<std::size_t>(count));
        else if (errno != EINTR)
            return;
    }
}

/// Sees to it that an open file may take a line.
bool RollingFile::State::prepare() { return (file && isUsable()) || reopenNewest() || openNew(); }

/// Neither removed, nor full, nor old.
bool RollingFile::State::isUsable() const {
    struct stat status;
    return ::fstat(file.get(), &status) == 0 && status.st_nlink > 0 &&
           static_cast<std::uintmax_t>(status.st_size) < policy.maximumFileSize &&
           clock.date() - begun < static_cast<double>(policy.rollingFrequency.count());
}

namespace {
constexpr int openFlags = O_WRONLY | O_APPEND | O_CLOEXEC | O_NOFOLLOW;

/// None when a log has the file in use, whatever its process, or when it is gone.
platform::Descriptor openUnused(const fs::path& path) {
    platform::Descriptor file(::open(path.c_str(), openFlags));
    if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) file.reset();
    return file;
}
} // namespace

bool RollingFile::State::reopenNewest() {
    for (fs::path& existing : sortedFiles()) {
        file = openUnused(existing);
        path = std::move(existing);
        begun = *findLogDate(path.filename().native(), policy.dateFormat);
        if (file && isUsable()) return true;
    }
    file.reset();
    return false;
}

bool RollingFile::State::openNew() {
    (void)platform::folders::make(policy.directory); // the open tells
    begun = clock.date();
    std::string name = policy.prefix + logDate(begun, policy.dateFormat) + policy.postfix;
    path = policy.directory / name;
    // A name can be taken, by a file of the same second or day: "name 2.log" then, and so on.
    for (int number = 2;; ++number) {
        file = platform::Descriptor(::open(path.c_str(), openFlags | O_CREAT | O_EXCL, 0600));
        if (file) break;
        if (errno != EEXIST) return false;
        path.replace_filename(fs::path(name).stem().native() + " " + std::to_string(number) + ".log");
    }
    ::flock(file.get(), LOCK_EX | LOCK_NB); // tells other processes to write elsewhere
    removeOldFiles();
    return true;
}

void RollingFile::State::removeOldFiles() const {
    std::size_t kept = 1; // ours
    std::error_code ignored;
    for (const fs::path& existing : sortedFiles())
        if (const auto unused = openUnused(existing); unused && ++kept > policy.maximumNumberOfLogFiles)
            fs::remove(existing, ignored);
}

// MARK: listing

bool RollingFile::State::isLogFile(const fs::path& file) const {
    std::string name = file.filename();
    return name.starts_with(policy.prefix) && name.ends_with(".log") && findLogDate(name, policy.dateFormat);
}

std::vector<fs::path> RollingFile::State::files() const {
    std::vector<fs::path> found;
    std::error_code error;
    for (fs::directory_iterator entry(policy.directory, error), end; !error && entry != end; entry.increment(error))
        if (std::error_code ignored;
            entry->symlink_status(ignored).type() == fs::file_type::regular && isLogFile(entry->path()))
            found.push_back(entry->path());
    return found;
}

std::vector<fs::path> RollingFile::State::sortedFiles() const {
    // The last written is the newest. That order survives a change of the time zone, which names do not; they
    // decide between files of one instant, where " 10" comes after " 2".
    struct Entry {
        std::tuple<fs::file_time_type, platform::Date, std::size_t, std::string> rank;
        fs::path path;
    };
    std::vector<Entry> entries;
    for (fs::path& file : files()) {
        std::error_code ignored;
        std::string name = file.filename();
        auto begun = findLogDate(name, policy.dateFormat).value_or(platform::Date{});
        entries.push_back({{fs::last_write_time(file, ignored), begun, name.size(), name}, std::move(file)});
    }
    std::ranges::sort(entries, std::greater(), &Entry::rank);
    std::vector<fs::path> sorted;
    for (Entry& entry : entries) sorted.push_back(std::move(entry.path));
    return sorted;
}

// MARK: interface

namespace {

/// Runs `body` on the writer's thread, after all that was handed over before, and waits for it: not for long, since the
/// disk may hang.
void writeNow(platform::Closure body) {
    if (logWriter().isCurrent()) return body();
    const platform::Promise<> done;
    logWriter().async([body = std::move(body), done] {
        body();
        done.resolve();
    });
    (void)done.wait(platform::Context().withTimeout(std::chrono::seconds(1)));
}

} // namespace

RollingFile::RollingFile(LogFilePolicy policy, platform::Clock& clock)
    : state_(std::make_shared<State>(std::move(policy), clock)) {}

const fs::path& RollingFile::directory() const { return state_->policy.directory; }

void RollingFile::write(std::string text, bool async) {
    if (!text.ends_with('\n')) text += '\n';
    auto append = [state = state_, text = std::move(text)] { state->append(text); };
    if (async && !logWriter().isCurrent())
        logWriter().async(std::move(append));
    else
        writeNow(std::move(append));
}

void RollingFile::flush() {
    writeNow([state = state_] {
        if (state->file) ::fdatasync(state->file.get());
    });
}

std::optional<fs::path> RollingFile::currentFile() {
    return logWriter().sync([&]() -> std::optional<fs::path> {
        if (!state_->prepare()) return std::nullopt;
        return state_->path;
    });
}

std::vector<fs::path> RollingFile::files() const { return state_->files(); }
std::vector<fs::path> RollingFile::sortedFiles() const { return state_->sortedFiles(); }

} // namespace kestovane
