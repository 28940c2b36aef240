#pragma once
// The packets of a TUN device: everything that reads or writes one does it with these types. A device with
// offloads exchanges up to 64 KB of a flow in one call; without them, and with a socket pair in place of a
// device, the same calls carry single packets.

#include "platform/Descriptor.h"
#include "platform/Error.h"
#include "platform/packets/PacketBundler.h"
#include "platform/packets/PacketSplitter.h"

#include <memory>
#include <string>

namespace platform {

/// Makes a TUN device of this name, or of the first free one when the name holds "%d". It vanishes with its
/// last descriptor. Offloads are switched on by `Tun`.
Result<Descriptor> createTunDevice(const std::string& name);

/// Makes the device of a descriptor anew after somebody has removed it. Readers notice nothing when that takes less
/// than a second or two.
Result<> remakeTunDevice(int descriptor, const std::string& name);

/// The name of the device behind a descriptor; empty when there is none, or no longer.
std::string tunDeviceName(int descriptor);

/// A descriptor with the framing that its packets have. Safe from any thread.
class Tun {
public:
    /// A TUN device's descriptor tells its framing. Any other one carries packets behind the 4 bytes of the
    /// kernel's packet information. The descriptor becomes non-blocking.
    explicit Tun(Descriptor);

    int descriptor() const { return descriptor_.get(); }

    /// Writes one packet; false when it is lost.
    bool write(ByteView packet) const;

private:
    friend class TunReader;
    friend class TunWriter;
    bool writePieces(std::span<iovec> pieces, std::uint8_t version, const OffloadHeader&) const;

    Descriptor descriptor_;
    std::size_t informationSize_ = 4; // 0 or 4
    std::size_t offloadSize_ = 0;     // 0 or 10
    bool bundlesUdp_ = false;
};

/// Takes packets in. For one thread.
class TunReader {
public:
    explicit TunReader(const Tun&);

    /// Reads what is there, without waiting, up to some 128 KB. 0, or the error of the first read: EAGAIN when
    /// nothing was there.
    int fill();
    /// Whether the last `fill` ended for want of room, so that more may wait.
    bool isFull() const { return isFull_; }

    /// The next packet of what was read, valid until the next call; it may be changed. Empty after the last.
    std::span<std::uint8_t> next();

private:
    const Tun& tun_;
    std::unique_ptr<std::uint8_t[]> buffer_;
    std::vector<std::span<std::uint8_t>> reads_; // with what precedes the packets
    std::size_t taken_ = 0;
    bool isFull_ = false;
    PacketSplitter splitter_;
};

/// Gives packets out. For one thread.
class TunWriter {
public:
    explicit TunWriter(const Tun& tun) : tun_(tun), bundler_(tun.bundlesUdp_) {}

    /// The packet must stay where it is until `flush`, and its header may change.
    void add(std::span<std::uint8_t> packet);
    void flush();

private:
    const Tun& tun_;
    PacketBundler bundler_;
};

} // namespace platform
