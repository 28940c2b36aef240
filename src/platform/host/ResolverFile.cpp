#include "platform/host/ResolverFile.h"

#include "platform/Clock.h"
#include "platform/Descriptor.h"
#include "platform/host/SystemResolver.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/stat.h>

namespace platform::host {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Kind = ResolverOriginal::Kind;

namespace {

// Reading or writing such a file takes far less.
constexpr auto patience = 500ms;

/// From its beginning.
Result<std::string> read(const Descriptor& file) {
    std::string content;
    std::array<char, 4096> piece;
    for (;;) {
        const ssize_t count = ::pread(file.get(), piece.data(), piece.size(), static_cast<off_t>(content.size()));
        if (count < 0) return fail(lastPosixError("read resolver file"));
        if (count == 0) return content;
        content.append(piece.data(), static_cast<std::size_t>(count));
    }
}

/// For errno as it stands. Root can write any file that hasn't been protected, and only its user knows why it was.
Error notWritable(const fs::path& path) {
    const Error reason = posixError(errno);
    std::string text = "can't write " + path.string() + ": " + reason.text();
    if (reason.code() == EPERM) text += ". Try again after \"chattr -i " + path.string() + "\"";
    if (reason.code() == EROFS) text += ". Try again once it is mounted for writing";
    return Error(reason.domain(), reason.code(), text);
}

/// Whether nobody else has the file open (F_WRLCK), or nobody for writing (F_RDLCK). It stays so while the descriptor
/// is open: others wait. File systems that know no leases leave us the old danger.
bool lease(const Descriptor& file, int kind) {
    ::fcntl(file.get(), F_SETSIG, SIGURG); // says that others wait, which is of no interest
    return ::fcntl(file.get(), F_SETLEASE, kind) == 0 || errno != EAGAIN;
}

/// Opens the file once nobody else has it open. None when somebody doesn't stop writing it. Readers are only waited
/// for: everybody may read it, and keep it open for ever.
Result<Descriptor> openAlone(const fs::path& path) {
    const Instant deadline = Clock::system().after(patience);
    for (bool isOnlyRead = false;;) {
        Descriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
        if (!file) return fail(notWritable(path));
        if (lease(file, F_WRLCK) || isOnlyRead) return file;
        file.reset();
        if (Clock::system().now() < deadline) {
            Clock::system().sleepFor(2ms);
            continue;
        }
        isOnlyRead = lease(Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC)), F_RDLCK);
        if (!isOnlyRead) return Descriptor();
    }
}

/// In one piece; after a crash in between, some empty lines may follow.
Result<> overwrite(const Descriptor& file, const std::string& content, std::size_t oldSize) {
    std::string covering = content;
    covering.resize(std::max(content.size(), oldSize), '\n');
    const ssize_t written = ::pwrite(file.get(), covering.data(), covering.size(), 0);
    if (written == static_cast<ssize_t>(covering.size()) &&
        ::ftruncate(file.get(), static_cast<off_t>(content.size())) == 0)
        return {};
    return fail(written < 0 ? lastPosixError("write resolver file") : Error("write resolver file: no room"));
}

/// What `make` makes under another name takes the file's place.
template <class Make>
Result<> replace(const fs::path& path, const Make& make) {
    const fs::path temporary = path.string() + ".tellun-new";
    ::unlink(temporary.c_str());
    Result<> made = make(temporary);
    if (made && ::rename(temporary.c_str(), path.c_str()) != 0) made = fail(notWritable(path));
    if (!made) ::unlink(temporary.c_str());
    return made;
}

Result<> replaceByFile(const fs::path& path, const std::string& content) {
    return replace(path, [&](const fs::path& temporary) -> Result<> {
        Descriptor file(::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
        if (!file) return fail(notWritable(path));
        ::fchmod(file.get(), 0644);
        return overwrite(file, content, 0);
    });
}

Result<> replaceByLink(const fs::path& path, const std::string& target) {
    return replace(path, [&](const fs::path& temporary) -> Result<> {
        if (::symlink(target.c_str(), temporary.c_str()) == 0) return {};
        return fail(notWritable(path));
    });
}

} // namespace

Result<> ResolverFile::use(const std::optional<tunnel::DnsSettings>& settings) {
    if (!settings || settings->servers.empty()) return restore();
    // The file can name servers for everything only.
    for (const std::string& domain : settings->matchDomains)
        if (!domain.empty()) return fail(file_.string() + " can't have DNS servers for some domains only: " + domain);

    const std::string before = std::exchange(servers_, "");
    for (const std::string& server : settings->servers) servers_ += "nameserver " + server + "\n";
    wasMissing_ = true; // it is no surprise
    if (auto reclaimed = reclaim(); !reclaimed) {
        servers_ = before;
        return fail(reclaimed.error());
    }
    return {};
}

Result<bool> ResolverFile::reclaim() {
    if (servers_.empty()) return true;
    struct stat state{};
    if (::lstat(file_.c_str(), &state) != 0) {
        if (errno != ENOENT) return fail(lastPosixError("look at " + file_.string()));
        if (!std::exchange(wasMissing_, true)) return false; // perhaps the next one is about to come
        if (auto made = replaceByFile(file_, original_.comments() + servers_); !made) return fail(made.error());
        return true;
    }
    wasMissing_ = false;
    if (S_ISLNK(state.st_mode)) {
        std::error_code error;
        const fs::path target = fs::read_symlink(file_, error);
        if (error) return false; // somebody is replacing it
        original_ = {Kind::link, target};
        if (auto made = replaceByFile(file_, original_.comments() + servers_); !made) return fail(made.error());
        return true;
    }
    // Opening it for writing would be a change that calls us again.
    auto seen = read(Descriptor(::open(file_.c_str(), O_RDONLY | O_CLOEXEC)));
    auto contentFor = [this](const std::string& found) {
        original_ = ResolverOriginal::in(found).value_or(ResolverOriginal{Kind::file, found});
        return original_.comments() + servers_;
    };
    if (seen && *seen == contentFor(*seen)) return true;
    auto file = openAlone(file_);
    if (!file) return fail(file.error());
    if (!*file) return false;
    auto found = read(*file);
    if (!found) return fail(found.error());
    if (auto written = overwrite(*file, contentFor(*found), found->size()); !written) return fail(written.error());
    return true;
}

Result<> ResolverFile::restore() {
    auto restored = [&]() -> Result<> {
        Descriptor reader(::open(file_.c_str(), O_RDONLY | O_CLOEXEC));
        if (!reader) return {};
        const auto seen = read(reader);
        reader.reset();
        if (!seen || !ResolverOriginal::in(*seen)) return {};
        // The system's resolver has taken these servers for its own. It forgets them when it finds itself in their
        // place, where others can ask it meanwhile.
        if (SystemResolver::isRunning() && use(tunnel::DnsSettings{{SystemResolver::address}, {""}}))
            SystemResolver::readFile();

        auto file = openAlone(file_);
        if (!file) return fail(file.error());
        if (!*file) return fail("another program keeps writing " + file_.string());
        const auto content = read(*file);
        const auto original = content ? ResolverOriginal::in(*content) : std::nullopt;
        if (!original) return {};
        switch (original->kind) {
        case Kind::file: return overwrite(*file, original->text, content->size());
        case Kind::link: return replaceByLink(file_, original->text);
        case Kind::absent: break;
        }
        return ::unlink(file_.c_str()) == 0 ? Result<>() : fail(notWritable(file_));
    }();
    if (restored) {
        servers_.clear();
        original_ = {};
    }
    return restored;
}

} // namespace platform::host
