/*
 * Starts the reference program on both hosts and joins the two into one tunnel. Each end gets a
 * fresh key pair, of which the other end learns only the open half. The program is started first,
 * then configured through its control socket, and only then does its interface get an address and
 * come up. A failure at any step throws, and the processes started so far end with the list.
 */
#include "Reference.h"

#include "coding/Text.h"
#include "platform/Descriptor.h"

#include <cstring>
#include <openssl/evp.h>
#include <stdexcept>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>

namespace {

struct Keys {
    std::string secret, open; // in hexadecimal
};

Keys newKeys() {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> pair(EVP_PKEY_Q_keygen(nullptr, nullptr, "X25519"),
                                                                   EVP_PKEY_free);
    // Both halves of an X25519 pair are 32 bytes, so each becomes 64 digits.
    platform::Bytes secret(32), open(32);
    std::size_t size = 32;
    EVP_PKEY_get_raw_private_key(pair.get(), secret.data(), &size);
    EVP_PKEY_get_raw_public_key(pair.get(), open.data(), &size);
    return {coding::hex(secret), coding::hex(open)};
}

/// Sends `settings` to the program's control socket, which appears some time after its start.
void configure(const std::string& interface, const std::string& settings) {
    sockaddr_un address{.sun_family = AF_UNIX};
    const std::string path = "/var/run/wireguard/" + interface + ".sock";
    // One byte less than the array, which keeps the terminating zero.
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    // 500 tries 10 ms apart: about 5 seconds for the socket to appear.
    for (int i = 0; i < 500; ++i) {
        const platform::Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
            // The settings end with a line break of their own, so this one makes the empty line
            // that ends the request.
            const std::string request = "set=1\n" + settings + "\n";
            char answer[64] = {};
            if (::send(socket.get(), request.data(), request.size(), 0) > 0 &&
                ::recv(socket.get(), answer, sizeof answer - 1, 0) > 0 && std::strstr(answer, "errno=0"))
                return;
            throw std::runtime_error(interface + " refused its settings: " + answer);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    throw std::runtime_error("no control socket: " + path);
}

} // namespace

Processes startReference(const std::string& program, const rig::Host& client, const rig::Host& server) {
    const Keys clientKeys = newKeys(), serverKeys = newKeys();
    Processes processes;
    // The old socket file goes before the program starts, so `configure` can only reach the new
    // one.
    auto start = [&](const rig::Host& host, const std::string& interface, const Keys& own, const Keys& peer,
                     const std::string& endpoint, const std::string& address) {
        ::unlink(("/var/run/wireguard/" + interface + ".sock").c_str());
        processes.push_back(std::make_unique<Process>(host, program, std::vector<std::string>{"-f", interface}));
        configure(interface, "private_key=" + own.secret + "\nlisten_port=51820\npublic_key=" + peer.open +
                                 "\nendpoint=" + endpoint + ":51820\nallowed_ip=0.0.0.0/0\n");
        host.ip("addr add " + address + "/24 dev " + interface);
        host.ip("link set " + interface + " mtu 1420 up");
    };
    start(server, "bench-server", serverKeys, clientKeys, "10.1.0.2", "10.9.0.1");
    start(client, "bench-client", clientKeys, serverKeys, "10.1.0.1", "10.9.0.2");
    return processes;
}
