#pragma once
// Small networks for tests: every host is a network namespace of its own, joined to others by real links. They
// vanish with the test, also when it crashes. Needs root, or a kernel that lets users make namespaces.
//
//     RIG_OR_SKIP();
//     rig::Host client, server;
//     rig::connect(client, "eth0", "10.1.0.1/24", server, "eth0", "10.1.0.2/24");
//     client.run([&] { … });                     // sockets made here belong to the client

#include "platform/Descriptor.h"

#include <functional>
#include <string>
#include <sys/types.h>
#include <type_traits>
#include <vector>

namespace rig {

/// Empty when networks can be made here, else why not.
std::string missingRights();
bool isRoot();

#define RIG_OR_SKIP()                                                                                                  \
    if (std::string why = ::rig::missingRights(); !why.empty()) GTEST_SKIP() << "NOT TESTED: " << why

/// For what even in networks of one's own only root can do: act as another user, or change some of the kernel's limits.
#define ROOT_OR_SKIP()                                                                                                 \
    RIG_OR_SKIP();                                                                                                     \
    if (!::rig::isRoot()) GTEST_SKIP() << "NOT TESTED: this needs root"

/// A host with nothing but its loopback interface, which is up. It looks names up with an /etc/resolv.conf of its own,
/// which names no server, and finds none of the machine's name services. All other files are the machine's. Operations
/// throw when the system refuses.
class Host {
public:
    Host();

    /// Runs `ip` with these arguments: `host.ip("route add default via 10.1.0.2")`.
    void ip(const std::string& arguments) const;
    /// Writes a kernel setting of this host: `host.set("net/ipv4/ip_forward", "1")`.
    void set(const std::string& setting, const std::string& value) const;

    /// Runs `body` on a thread of this host and returns its result. Threads that it starts belong here too.
    template <class F>
    auto run(F&& body) const {
        using R = std::invoke_result_t<F>;
        if constexpr (std::is_void_v<R>) {
            runBody([&] { body(); });
        } else {
            R result{};
            runBody([&] { result = body(); });
            return result;
        }
    }

    /// Runs shell commands here and returns their output, errors included. Throws at the first one that fails, unless
    /// it says that it may (`… || true`), or `status` is there to get the exit status.
    std::string shell(const std::string& command, int* status = nullptr) const;

    /// For setns(2).
    int descriptor() const { return namespace_.get(); }
    /// For people: the command that runs another one here, for this process's own user, as long as it lives.
    std::string entrance() const;

private:
    void runBody(const std::function<void()>& body) const;
    platform::Descriptor namespace_, files_;
};

/// A cable between two hosts. An address may be empty.
void connect(const Host& a, const std::string& interfaceA, const std::string& addressA, const Host& b,
             const std::string& interfaceB, const std::string& addressB);

} // namespace rig
