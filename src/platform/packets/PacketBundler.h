#pragma once

#include "platform/packets/IpPacket.h"
#include "platform/packets/OffloadHeader.h"

#include <sys/uio.h>
#include <vector>

namespace platform {

/// Joins packets that follow each other within a flow, so that the kernel takes up to 64 KB of them as one. The
/// packets of a flow keep their order. Copies nothing: packets stay where they are until they are taken, and
/// the header of the first one of a bundle is changed.
class PacketBundler {
public:
    explicit PacketBundler(bool joinsUdp);

    /// False when it is full; the packet is then to come again after `take`.
    bool add(std::span<std::uint8_t> packet);

    /// Calls `write(offload, pieces)` for each bundle, in order, and is empty again. The first piece is left
    /// to the caller, for what precedes the packet.
    template <class F>
    void take(F&& write) {
        for (Bundle& bundle : bundles_) {
            const OffloadHeader offload = finish(bundle);
            write(offload, std::span(pieces_));
        }
        bundles_.clear();
        packets_.clear();
    }

private:
    struct Packet {
        std::uint8_t* data;
        std::uint32_t size;
        std::int32_t next; // of the same bundle; -1 after the last
    };
    struct Bundle {
        std::uint32_t flow = 0; // a hash; 0 for packets that are never joined
        IpPacket layout;
        bool isOpen = false;  // may take more
        bool isValid = false; // its checksums were verified
        std::uint16_t count = 1;
        std::uint32_t segmentSize = 0;
        std::uint32_t size = 0;
        std::uint32_t nextSequence = 0;
        std::int32_t first = 0;
        std::int32_t last = 0;
    };
    Bundle* newestOf(std::uint32_t flow, const std::uint8_t* packet, const IpPacket&);
    bool continues(const Bundle&, std::span<const std::uint8_t> packet, const IpPacket&) const;
    OffloadHeader finish(Bundle&);

    const bool joinsUdp_;
    std::vector<Packet> packets_;
    std::vector<Bundle> bundles_;
    std::vector<iovec> pieces_; // of the bundle that is being written
};

} // namespace platform
