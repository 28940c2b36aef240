#include "Machine.h"

#include "platform/Dial.h"
#include "platform/network/InterfaceBinding.h"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <net/if.h>
#include <spawn.h>
#include <sstream>
#include <sys/wait.h>

using namespace std::chrono_literals;

bool eventually(const std::function<bool()>& holds) {
    for (int i = 0; i < 1000; ++i) {
        if (holds()) return true;
        std::this_thread::sleep_for(10ms);
    }
    return false;
}

Machine::Machine() {
    // Or the kernel's own address would come into force at some time during the test.
    host.set("net/ipv6/conf/default/accept_dad", "0");
    rig::connect(host, "eth0", "192.168.7.2/24", router, "eth0", "192.168.7.1/24");
    for (const char* address : {"203.0.113.1/32", "203.0.113.9/32", "198.51.100.1/32", "2001:db8:9::1/128"})
        router.ip("addr add " + std::string(address) + " dev lo");
    for (auto [side, address] : {std::pair{&host, "2001:db8:7::2/64"}, {&router, "2001:db8:7::1/64"}})
        side->ip("addr add " + std::string(address) + " dev eth0 nodad");
    host.ip("route add default via 192.168.7.1");
    host.ip("route add default via 2001:db8:7::1");
    host.shell("printf 'search lan\\nnameserver 192.168.7.1\\noptions edns0' > /etc/resolv.conf");
}

Machine::~Machine() {
    if (process_ > 0 && status_ < 0) {
        kill(SIGKILL);
        waitForEnd();
    }
}

void Machine::startTunnel(const std::string& environment) {
    const std::string log = root.path() / "output";
    status_ = -1;
    host.run([&] {
        std::vector<std::string> variables = {"TELLUN_ROOT=" + root.path().string()};
        if (!environment.empty()) variables.push_back(environment);
        std::vector<char*> pointers;
        for (std::string& variable : variables) pointers.push_back(variable.data());
        pointers.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, 2, log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        char name[] = "scripted-tunnel";
        char* arguments[] = {name, nullptr};
        ::posix_spawn(&process_, SCRIPTED_TUNNEL, &actions, nullptr, arguments, pointers.data());
        posix_spawn_file_actions_destroy(&actions);
    });
    eventually([&] {
        siginfo_t ended{};
        ::waitid(P_PID, static_cast<id_t>(process_), &ended, WEXITED | WNOHANG | WNOWAIT);
        return ended.si_pid != 0 || output().find(": connected\n") != std::string::npos;
    });
}

int Machine::waitForEnd() {
    int status = 0;
    ::waitpid(process_, &status, 0);
    status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    // The guard has ended once the lock is free.
    const std::string lock = root.path() / "run/tellun/tunnel.lock";
    host.shell("flock --timeout 10 " + lock + " true");
    return status_;
}

void Machine::kill(int signal) const { ::kill(process_, signal); }

std::string Machine::output() const {
    std::ostringstream text;
    text << std::ifstream(root.path() / "output").rdbuf();
    return text.str();
}

std::string Machine::tell(const std::string& message, platform::host::ControlRequest::Kind kind) const {
    auto reply = platform::host::ask(controlSocket(), {kind, platform::Bytes(message.begin(), message.end())},
                                     platform::Context().withTimeout(10s));
    if (!reply) return "refused: " + reply.error().text();
    return *reply ? std::string(platform::textOf(**reply)) : "";
}

std::string Machine::send(const std::string& address, const std::string& interface) const {
    return host.run([&]() -> std::string {
        auto to = platform::SocketAddress::from(address, 9999);
        auto socket = platform::dialUdp(*to, {.control = [&](int descriptor) -> platform::Result<> {
            if (interface.empty()) return {};
            return platform::bindToInterface(descriptor, to->family(), ::if_nametoindex(interface.c_str()));
        }});
        if (!socket) return socket.error().text();
        return ::send(socket->get(), "x", 1, 0) == 1 ? "" : std::strerror(errno);
    });
}

std::string Machine::networkState() const {
    return host.shell(
        "ip rule; ip -6 rule; ip route show table all; ip -6 route show table all | grep -v ' expires ';"
        "ip -brief addr; ls -l /etc/resolv.conf; cat /etc/resolv.conf; sysctl -a 2>/dev/null | grep rp_filter");
}
