#pragma once
// The checksum of IPv4, ICMP, UDP and TCP (RFC 1071).

#include "platform/Bytes.h"

namespace coding {

/// Adds 16-bit big-endian words; an odd last byte counts as the high half of one. Data may come in pieces, all
/// but the last of even length:
///     InternetChecksum().add(header).add(payload).value()
class InternetChecksum {
public:
    InternetChecksum& add(platform::ByteView data) {
        std::size_t i = 0;
        for (; i + 1 < data.size(); i += 2) sum_ += static_cast<std::uint32_t>(data[i] << 8 | data[i + 1]);
        if (i < data.size()) sum_ += static_cast<std::uint32_t>(data[i] << 8);
        return *this;
    }
    InternetChecksum& add(std::uint16_t word) {
        sum_ += word;
        return *this;
    }
    /// The field's value for data whose own checksum field was 0. Over data with a valid checksum it is 0.
    std::uint16_t value() const {
        std::uint64_t sum = sum_;
        while (sum >> 16) sum = (sum & 0xFFFF) + (sum >> 16);
        return static_cast<std::uint16_t>(~sum);
    }

private:
    std::uint64_t sum_ = 0;
};

} // namespace coding
