#include "engine/vpn-engine/TunQueue.h"

#include <sys/ioctl.h>
#include <sys/socket.h>

namespace engine::vpn_engine {

using namespace std::chrono_literals;

namespace {

// In bundles, which are small ones on a slow link.
constexpr int usualLength = 500; // the kernel's own choice for such a device
constexpr int shortLength = 30;
constexpr auto slowLink = 1ms;  // to make room for a bundle; a link of 1 Gbit/s needs half of that
constexpr auto calm = 1s;       // without waiting, until the queue has its usual length again

} // namespace

TunQueue::TunQueue(std::string interfaceName)
    : interfaceName_(std::move(interfaceName)), socket_(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    setLength(usualLength); // an earlier process may have left it short
}

void TunQueue::sent(platform::Duration waited) {
    if (waited >= slowLink) {
        lastWait_ = std::chrono::steady_clock::now();
        // One that was removed and made anew has another number, and a queue of the usual length.
        ifreq device = request();
        const int number = ::ioctl(socket_.get(), SIOCGIFINDEX, &device) == 0 ? device.ifr_ifindex : 0;
        if (number != shortened_) setLength(shortLength);
        shortened_ = number;
    } else if (shortened_ && std::chrono::steady_clock::now() - lastWait_ > calm) {
        setLength(usualLength);
        shortened_ = 0;
    }
}

void TunQueue::setLength(int length) {
    ifreq device = request();
    device.ifr_qlen = length;
    // Where this fails, as without a real device, the queue stays as it is.
    ::ioctl(socket_.get(), SIOCSIFTXQLEN, &device);
}

ifreq TunQueue::request() const {
    ifreq named{};
    interfaceName_.copy(named.ifr_name, sizeof named.ifr_name - 1);
    return named;
}

} // namespace engine::vpn_engine
