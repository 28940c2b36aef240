#include "platform/host/ResolverFile.h"

#include "platform/Descriptor.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

namespace platform::host {

namespace fs = std::filesystem;

namespace {

// Stands for a file that was not there.
constexpr const char* absent = "absent";

std::optional<std::string> read(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return std::nullopt;
    std::ostringstream content;
    content << file.rdbuf();
    return std::move(content).str();
}

Result<> writeAll(int descriptor, const std::string& content, const fs::path& path) {
    for (std::size_t written = 0; written < content.size();) {
        ssize_t count = ::write(descriptor, content.data() + written, content.size() - written);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return fail(lastPosixError("write " + path.string()));
        written += static_cast<std::size_t>(count);
    }
    return {};
}

/// With the mode and the owner of `like`; whole or not at all.
Result<> replace(const fs::path& path, const std::string& content, const struct stat& like) {
    const fs::path temporary = path.string() + ".tellun-new";
    Descriptor file(::open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) return fail(lastPosixError("write " + temporary.string()));
    Result<> result = writeAll(file.get(), content, temporary);
    // An owner that this user can't give stays; it is the same one then.
    if (::fchown(file.get(), like.st_uid, like.st_gid) != 0) errno = 0;
    if (result && ::fchmod(file.get(), like.st_mode & 07777) != 0) result = fail(lastPosixError("set mode"));
    if (result && ::rename(temporary.c_str(), path.c_str()) != 0)
        result = fail(lastPosixError("replace " + path.string()));
    if (!result) ::unlink(temporary.c_str());
    return result;
}

/// A reader in between sees the old text or the new one, followed by empty lines at the most.
Result<> overwrite(const fs::path& path, const std::string& content) {
    Descriptor file(::open(path.c_str(), O_WRONLY | O_CLOEXEC));
    struct stat old{};
    if (!file || ::fstat(file.get(), &old) != 0) return fail(lastPosixError("write " + path.string()));
    std::string covering = content;
    covering.resize(std::max(content.size(), static_cast<std::size_t>(old.st_size)), '\n');
    if (auto written = writeAll(file.get(), covering, path); !written) return written;
    if (::ftruncate(file.get(), static_cast<off_t>(content.size())) != 0)
        return fail(lastPosixError("write " + path.string()));
    return {};
}

Result<> replaceOrOverwrite(const fs::path& path, const std::string& content, const struct stat& like) {
    auto replaced = replace(path, content, like);
    // A file that is mounted from elsewhere, as containers have it, can't be replaced.
    return replaced ? replaced : overwrite(path, content);
}

Result<> makeLink(const fs::path& target, const fs::path& path) {
    const fs::path temporary = path.string() + ".tellun-new";
    ::unlink(temporary.c_str());
    if (::symlink(target.c_str(), temporary.c_str()) != 0 || ::rename(temporary.c_str(), path.c_str()) != 0)
        return fail(lastPosixError("make link " + path.string()));
    return {};
}

std::string contentFor(const tunnel::DnsSettings& settings) {
    std::string content = "# Written by tellun-tunnel: the VPN's servers. It restores the file when it ends.\n";
    for (const std::string& server : settings.servers) content += "nameserver " + server + "\n";
    return content;
}

} // namespace

ResolverFile::ResolverFile(fs::path file, fs::path keepFolder)
    : file_(std::move(file)), original_(keepFolder / "resolver.original"), ours_(keepFolder / "resolver.ours") {}

// Absent between the moment when the original is kept and the one when ours is complete: whatever stands there then is
// half-written.
bool ResolverFile::isOurs() const {
    auto ours = read(ours_);
    return !ours || *ours == read(file_);
}

Result<> ResolverFile::keepOriginal() {
    struct stat state{};
    if (::lstat(file_.c_str(), &state) != 0) {
        if (errno != ENOENT) return fail(lastPosixError("look at " + file_.string()));
        return makeLink(absent, original_);
    }
    if (S_ISLNK(state.st_mode)) return makeLink(fs::read_symlink(file_), original_);
    auto content = read(file_);
    if (!content) return fail(lastPosixError("read " + file_.string()));
    return replace(original_, *content, state);
}

Result<> ResolverFile::write(const std::string& content) {
    struct stat like{};
    if (::lstat(file_.c_str(), &like) != 0 || S_ISLNK(like.st_mode)) {
        like.st_uid = ::geteuid();
        like.st_gid = ::getegid();
        like.st_mode = 0644;
    }
    ::unlink(ours_.c_str());
    if (auto written = replaceOrOverwrite(file_, content, like); !written) return written;
    return replace(ours_, content, like);
}

Result<> ResolverFile::use(const std::optional<tunnel::DnsSettings>& settings) {
    if (!settings || settings->servers.empty()) return restore();
    // The file can name servers for everything only.
    for (const std::string& domain : settings->matchDomains)
        if (!domain.empty()) return fail(file_.string() + " can't have DNS servers for some domains only: " + domain);

    const bool isKept = fs::symlink_status(original_).type() != fs::file_type::not_found;
    if (!isKept || !isOurs())
        if (auto kept = keepOriginal(); !kept) return kept;
    return write(contentFor(*settings));
}

Result<> ResolverFile::reclaim() {
    auto ours = read(ours_);
    if (!ours || isOurs()) return {};
    if (auto kept = keepOriginal(); !kept) return kept;
    return write(*ours);
}

Result<> ResolverFile::restore() {
    struct stat state{};
    if (::lstat(original_.c_str(), &state) != 0) return {};
    Result<> result;
    if (isOurs()) {
        ::unlink(ours_.c_str()); // from here on, restoring has to be finished
        if (!S_ISLNK(state.st_mode)) {
            result = replaceOrOverwrite(file_, read(original_).value_or(""), state);
        } else if (const fs::path target = fs::read_symlink(original_); target == absent) {
            ::unlink(file_.c_str());
        } else {
            result = makeLink(target, file_);
        }
    }
    if (!result) return result;
    ::unlink(original_.c_str());
    ::unlink(ours_.c_str());
    return result;
}

} // namespace platform::host
