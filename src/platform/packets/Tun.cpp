#include "platform/packets/Tun.h"

#include "platform/Clock.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>

// Newer than the headers of Debian 12.
#ifndef TUN_F_USO4
#define TUN_F_USO4 0x20
#define TUN_F_USO6 0x40
#endif

namespace platform {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t largestPacket = 65535;
constexpr std::size_t bufferSize = 2 * (largestPacket + 32);
constexpr std::size_t mostReads = 64;

/// Whether the kernel then also joins UDP datagrams.
bool enableOffloads(int descriptor) {
    constexpr unsigned tcp = TUN_F_CSUM | TUN_F_TSO4 | TUN_F_TSO6;
    if (::ioctl(descriptor, TUNSETOFFLOAD, tcp | TUN_F_USO4 | TUN_F_USO6) == 0) return true;
    if (::ioctl(descriptor, TUNSETOFFLOAD, tcp) != 0) ::ioctl(descriptor, TUNSETOFFLOAD, 0);
    return false;
}

/// Whether packets come without the 4 bytes of packet information. TUNGETIFF doesn't tell: it sets the bit of
/// IFF_NO_PI for another reason too. So a packet of no kind is written: the kernel passes over it when the
/// information says so, and refuses it when it had to look at the packet itself.
bool refusesUnknownKinds(int descriptor) {
    const std::uint8_t nothing[4 + sizeof(OffloadHeader) + 2] = {};
    return ::write(descriptor, nothing, sizeof nothing) < 0 && errno == EINVAL;
}

Result<> attach(int descriptor, const std::string& name) {
    ifreq request{};
    if (name.size() >= sizeof request.ifr_name) return fail("interface name too long: " + name);
    name.copy(request.ifr_name, name.size());
    request.ifr_flags = IFF_TUN | IFF_NO_PI | IFF_VNET_HDR;
    if (::ioctl(descriptor, TUNSETIFF, &request) != 0) return fail(lastPosixError("create interface " + name));
    return {};
}

/// Waits for a device that somebody has removed; false when it stays away.
bool comesBack(int descriptor) {
    const Instant deadline = Clock::system().after(2s);
    while (tunDeviceName(descriptor).empty())
        if (Clock::system().now() > deadline || !Clock::system().sleepFor(5ms)) return false;
    return true;
}

} // namespace

Result<Descriptor> createTunDevice(const std::string& name) {
    Descriptor descriptor(::open("/dev/net/tun", O_RDWR | O_CLOEXEC | O_NONBLOCK));
    if (!descriptor) return fail(lastPosixError("open /dev/net/tun"));
    if (auto attached = attach(descriptor.get(), name); !attached) return fail(attached.error());
    return descriptor;
}

Result<> remakeTunDevice(int descriptor, const std::string& name) {
    if (auto attached = attach(descriptor, name); !attached) return attached;
    enableOffloads(descriptor); // as `Tun` has done
    return {};
}

std::string tunDeviceName(int descriptor) {
    ifreq request{};
    return ::ioctl(descriptor, TUNGETIFF, &request) == 0 ? request.ifr_name : "";
}

Tun::Tun(Descriptor descriptor) : descriptor_(std::move(descriptor)) {
    ::fcntl(descriptor_.get(), F_SETFL, ::fcntl(descriptor_.get(), F_GETFL) | O_NONBLOCK);
    ifreq request{};
    if (::ioctl(descriptor_.get(), TUNGETIFF, &request) != 0) return;
    if (refusesUnknownKinds(descriptor_.get())) informationSize_ = 0;
    if (!(request.ifr_flags & IFF_VNET_HDR)) return;
    int size = sizeof(OffloadHeader);
    ::ioctl(descriptor_.get(), TUNSETVNETHDRSZ, &size);
    offloadSize_ = sizeof(OffloadHeader);
    bundlesUdp_ = enableOffloads(descriptor_.get()); // never without the header: it would tell what is unfinished
}

bool Tun::write(ByteView packet) const {
    iovec pieces[] = {{}, {const_cast<std::uint8_t*>(packet.data()), packet.size()}};
    return writePieces(pieces, packet.empty() ? 4 : packet[0] >> 4, {});
}

bool Tun::writePieces(std::span<iovec> pieces, std::uint8_t version, const OffloadHeader& offload) const {
    std::uint8_t before[4 + sizeof offload] = {0, 0, 0x08, 0x00}; // the packet's kind as on Ethernet
    if (version == 6) put16(before + 2, 0x86DD);
    std::memcpy(before + 4, &offload, sizeof offload);
    pieces[0] = {before + 4 - informationSize_, informationSize_ + offloadSize_};

    while (::writev(descriptor_.get(), pieces.data(), static_cast<int>(pieces.size())) < 0) {
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return false;
        pollfd writable{descriptor_.get(), POLLOUT, 0};
        if (::poll(&writable, 1, 100) <= 0) return false; // nobody takes the packets
    }
    return true;
}

TunReader::TunReader(const Tun& tun) : tun_(tun), buffer_(std::make_unique_for_overwrite<std::uint8_t[]>(bufferSize)) {
    reads_.reserve(mostReads);
}

int TunReader::fill() {
    reads_.clear();
    taken_ = 0;
    isFull_ = false;
    std::size_t used = 0;
    const std::size_t largestRead = tun_.informationSize_ + tun_.offloadSize_ + largestPacket;
    while (reads_.size() < mostReads && bufferSize - used >= largestRead) {
        const ssize_t size = ::read(tun_.descriptor(), &buffer_[used], largestRead);
        if (size <= 0) {
            const int error = size < 0 ? errno : EPIPE; // the other end of a socket pair is gone
            if (error == EINTR || (error == EBADFD && comesBack(tun_.descriptor()))) continue;
            return reads_.empty() ? error : 0;
        }
        reads_.emplace_back(&buffer_[used], static_cast<std::size_t>(size));
        used += static_cast<std::size_t>(size);
    }
    isFull_ = true;
    return 0;
}

std::span<std::uint8_t> TunReader::next() {
    for (;;) {
        if (const auto packet = splitter_.next(); !packet.empty()) return packet;
        if (taken_ == reads_.size()) return {};
        const std::span<std::uint8_t> read = reads_[taken_++];
        const std::size_t before = tun_.informationSize_ + tun_.offloadSize_;
        if (read.size() <= before) continue;
        OffloadHeader offload;
        if (tun_.offloadSize_ > 0) std::memcpy(&offload, &read[tun_.informationSize_], sizeof offload);
        splitter_.start(offload, read.subspan(before));
    }
}

void TunWriter::add(std::span<std::uint8_t> packet) {
    if (packet.empty()) return;
    if (tun_.offloadSize_ == 0) {
        tun_.write(packet);
    } else if (!bundler_.add(packet)) {
        flush();
        bundler_.add(packet);
    }
}

void TunWriter::flush() {
    bundler_.take([this](const OffloadHeader& offload, std::span<iovec> pieces) {
        tun_.writePieces(pieces, *static_cast<const std::uint8_t*>(pieces[1].iov_base) >> 4, offload);
    });
}

} // namespace platform
