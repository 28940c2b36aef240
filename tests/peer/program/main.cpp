// tellun-peer [--address ADDRESS] [--hostname NAME] [--selfheal-hostname NAME] [--selfheal-port PORT]
//             [--data-ports COUNT] [--tun NAME] [--authority FOLDER]
//
// Prints "ready ADDRESS selfheal PORT" when it is, then answers the commands that come on standard input, a line each;
// "help" lists them. Runs until it is told to terminate.

#include "peer/Peer.h"

#include <csignal>
#include <iostream>
#include <poll.h>
#include <sys/signalfd.h>

int main(int count, char** arguments) {
    sigset_t termination;
    sigemptyset(&termination);
    sigaddset(&termination, SIGTERM);
    sigaddset(&termination, SIGINT);
    pthread_sigmask(SIG_BLOCK, &termination, nullptr); // for every thread: the loop below takes them

    peer::PeerOptions options;
    options.address = "127.0.0.1";
    std::string folder, tun;
    for (int i = 1; i < count; ++i) {
        std::string name = arguments[i];
        if (i + 1 == count) {
            std::cerr << name << " has no value\n";
            return 2;
        }
        std::string value = arguments[++i];
        if (name == "--address")
            options.address = value;
        else if (name == "--hostname")
            options.hostname = value;
        else if (name == "--selfheal-hostname")
            options.selfHealingHostname = value;
        else if (name == "--selfheal-port")
            options.selfHealingPort = static_cast<std::uint16_t>(std::atoi(value.c_str()));
        else if (name == "--data-ports")
            options.dataPorts = static_cast<unsigned>(std::atoi(value.c_str()));
        else if (name == "--tun")
            tun = value;
        else if (name == "--authority")
            folder = value;
        else {
            std::cerr << "unknown option " << name << "\n";
            return 2;
        }
    }

    if (!tun.empty()) {
        auto device = platform::createTunDevice(tun);
        if (!device) {
            std::cerr << device.error().text() << "\n";
            return 1;
        }
        options.tun = std::move(*device);
    }
    auto authority = folder.empty() ? peer::buildAuthority() : peer::Authority::load(folder);
    auto peer = authority ? peer::Peer::start(std::move(options), *authority) : platform::fail(authority.error());
    if (!peer) {
        std::cerr << peer.error().text() << "\n";
        return 1;
    }
    std::cout << "ready " << (*peer)->address() << " selfheal " << (*peer)->selfHealingPort() << std::endl;

    platform::Descriptor signals(::signalfd(-1, &termination, SFD_CLOEXEC));
    pollfd waits[] = {{signals.get(), POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
    for (std::string pending; ::poll(waits, 2, -1) >= 0 && !waits[0].revents;) {
        char chunk[4096];
        ssize_t size = ::read(STDIN_FILENO, chunk, sizeof chunk);
        if (size <= 0) waits[1].fd = -1; // nobody commands any more; the server runs on
        pending.append(chunk, static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
        for (std::size_t end; (end = pending.find('\n')) != pending.npos; pending.erase(0, end + 1))
            std::cout << (*peer)->command(pending.substr(0, end)) << std::endl;
    }
    return 0;
}
