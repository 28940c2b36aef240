/*
 * Builds hosts out of Linux namespaces, joins them with veth pairs and runs code or commands
 * inside them. Rights are gained once, before main, by entering a user namespace if the process is
 * not root. A Host keeps its network and mount namespaces alive through two descriptors, and
 * whatever happens in it goes through runBody, which enters both on a short-lived thread so that
 * the caller stays where it was. Commands and processes started from that thread inherit its
 * namespaces.
 */
#include "rig/Network.h"

#include <cstring>
#include <exception>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sched.h>
#include <stdexcept>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>

namespace rig {

namespace {

void write(const std::string& path, const std::string& text) { std::ofstream(path) << text; }

/// Runs before main, while the process has a single thread: only such a one may enter a user namespace.
std::string gainRights() {
    if (::geteuid() != 0) {
        // Read before unshare, because in a new user namespace without a mapping the process no
        // longer sees its own ids.
        auto user = ::geteuid();
        auto group = ::getegid();
        if (::unshare(CLONE_NEWUSER) != 0)
            return "making networks needs root, or user namespaces: " + std::string(std::strerror(errno));
        // The order matters: without privileges the kernel accepts a gid_map only after setgroups
        // has been denied. For user 1000 the uid map reads "0 1000 1", which makes that one user
        // root inside.
        write("/proc/self/setgroups", "deny");
        write("/proc/self/uid_map", "0 " + std::to_string(user) + " 1");
        write("/proc/self/gid_map", "0 " + std::to_string(group) + " 1");
    }
    if (!platform::Descriptor(::open("/dev/net/tun", O_RDWR | O_CLOEXEC)))
        return "can't open /dev/net/tun: " + std::string(std::strerror(errno));
    std::string why;
    // Tried on a thread of its own, as unshare moves only the calling thread: the process keeps
    // its network.
    std::thread([&] {
        if (::unshare(CLONE_NEWNET) != 0) why = "can't make a network namespace: " + std::string(std::strerror(errno));
    }).join();
    return why;
}

// First of all: the keeper of a test program needs them.
[[gnu::init_priority(1000)]] const struct {
    // Must stay before the next member, as members are initialized in order and gainRights makes
    // the effective user 0 for everybody.
    bool areRoots = ::geteuid() == 0;
    std::string missing = gainRights();
} rights;

std::string pathOf(const platform::Descriptor& descriptor) {
    return "/proc/" + std::to_string(::getpid()) + "/fd/" + std::to_string(descriptor.get());
}

/// Puts a file of its own in the place of the machine's, for this thread's view of the files.
bool replaceFile(const std::string& path, const std::string& text) {
    std::string name = std::filesystem::temp_directory_path() / "tellun-file-XXXXXX";
    platform::Descriptor file(::mkostemp(name.data(), O_CLOEXEC));
    ::fchmod(file.get(), 0644);
    write(name, text);
    // Where it is a link, the link itself: a tunnel would replace it.
    const platform::Descriptor place(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    const bool isReplaced = ::mount(name.c_str(), pathOf(place).c_str(), nullptr, MS_BIND, nullptr) == 0;
    ::unlink(name.c_str());
    // The mount holds on to the file itself, so it outlives the temporary name.
    return isReplaced;
}

/// The machine's name services would ask its real network.
bool hideNameServices() {
    // Private first, or the mounts that follow could spread to the machine's own view of its
    // files.
    if (::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 || !replaceFile("/etc/resolv.conf", ""))
        return false;
    constexpr std::pair<const char*, const char*> others[] = {{"/etc/nsswitch.conf", "hosts: files dns\n"},
                                                              {"/run/nscd/socket", ""}};
    for (const auto& [path, text] : others)
        if (::access(path, F_OK) == 0 && !replaceFile(path, text)) return false;
    return true;
}

platform::Descriptor openNamespace(const char* kind) {
    // thread-self and not self, which would lead to the namespaces of the main thread.
    return platform::Descriptor(::open(("/proc/thread-self/ns/" + std::string(kind)).c_str(), O_RDONLY | O_CLOEXEC));
}

} // namespace

std::string missingRights() { return rights.missing; }
bool isRoot() { return rights.areRoots; }

Host::Host() {
    std::thread([this] {
        if (::unshare(CLONE_NEWNET | CLONE_NEWNS) != 0 || !hideNameServices()) return;
        namespace_ = openNamespace("net");
        files_ = openNamespace("mnt");
    }).join();
    // Thrown here because an exception that leaves a thread's function ends the program. The
    // descriptors are set only after all steps have worked, so an empty one stands for any
    // failure.
    if (!namespace_) throw std::runtime_error("can't make a host's namespaces");
    ip("link set lo up");
}

void Host::runBody(const std::function<void()>& body) const {
    std::exception_ptr failure;
    std::thread([&] {
        try {
            const auto folder = std::filesystem::current_path(); // entering the files leads to their root
            // The kernel lets a thread change its mount namespace only if it shares its root and
            // working directory with no other thread, hence CLONE_FS in between.
            if (::setns(namespace_.get(), CLONE_NEWNET) != 0 || ::unshare(CLONE_FS) != 0 ||
                ::setns(files_.get(), CLONE_NEWNS) != 0)
                throw std::runtime_error("can't enter the host's namespaces");
            std::filesystem::current_path(folder);
            body();
        } catch (...) {
            failure = std::current_exception();
        }
    }).join();
    if (failure) std::rethrow_exception(failure);
}

std::string Host::shell(const std::string& command, int* status) const {
    std::string output;
    runBody([&] {
        // An ordinary user's path has no /usr/sbin.
        const std::string start = std::string(status ? "" : "set -e; ") + "PATH=$PATH:/usr/sbin; { ";
        // The newline before the brace ends the command even if its last line is a comment.
        // Without `status`, "set -e" stops at the first failure, which then turns into an
        // exception with the output as its text.
        FILE* pipe = ::popen((start + command + "\n} 2>&1").c_str(), "re");
        if (!pipe) throw std::runtime_error("can't run " + command);
        char buffer[4096];
        while (std::size_t count = ::fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, count);
        const int result = ::pclose(pipe);
        if (status)
            *status = WIFEXITED(result) ? WEXITSTATUS(result) : 128 + WTERMSIG(result);
        else if (result != 0)
            throw std::runtime_error(command + ": " + output);
    });
    return output;
}

std::string Host::entrance() const {
    // The user namespace is named only when one was made. Its credentials are preserved because
    // just one user is mapped there.
    const std::string user = "--preserve-credentials --user=/proc/" + std::to_string(::getpid()) + "/ns/user ";
    return "nsenter " + (isRoot() ? "" : user) + "--net=" + pathOf(namespace_) + " --mount=" + pathOf(files_);
}

void Host::ip(const std::string& arguments) const { shell("ip " + arguments); }

void Host::set(const std::string& setting, const std::string& value) const {
    runBody([&] {
        std::ofstream file("/proc/sys/" + setting);
        // Without the flush the text would wait in the stream's buffer, and a refusal by the
        // kernel would go unnoticed.
        if (!(file << value << std::flush)) throw std::runtime_error("can't set " + setting);
    });
}

void connect(const Host& a, const std::string& interfaceA, const std::string& addressA, const Host& b,
             const std::string& interfaceB, const std::string& addressB) {
    // pathOf wants an owning descriptor, and b's must not be closed here, so a duplicate serves
    // until the end of the function.
    platform::Descriptor other(::fcntl(b.descriptor(), F_DUPFD_CLOEXEC, 0));
    // The peer is created directly in b's namespace, so both ends may have the same name, such as
    // eth0.
    a.ip("link add " + interfaceA + " type veth peer name " + interfaceB + " netns " + pathOf(other));
    if (!addressA.empty()) a.ip("addr add " + addressA + " dev " + interfaceA);
    if (!addressB.empty()) b.ip("addr add " + addressB + " dev " + interfaceB);
    a.ip("link set " + interfaceA + " up");
    b.ip("link set " + interfaceB + " up");
}

} // namespace rig
