#include "engine/quic/wire/Varint.h"

#include <bit>
#include <fmt/format.h>

namespace engine::quic {

namespace quicvarint {

ByteCount Len(std::uint64_t value) {
    if (value < 1u << 6) return 1;
    if (value < 1u << 14) return 2;
    if (value < 1u << 30) return 4;
    if (value <= Max) return 8;
    bug(fmt::format("value doesn't fit into 62 bits: {}", value));
}

void Append(Bytes& buffer, std::uint64_t value) { AppendWithLen(buffer, value, Len(value)); }

void AppendWithLen(Bytes& buffer, std::uint64_t value, ByteCount length) {
    if (length != 1 && length != 2 && length != 4 && length != 8) bug("invalid varint length");
    if (Len(value) > length) bug(fmt::format("cannot encode {} in {} bytes", value, length));
    std::size_t start = buffer.size();
    appendBigEndian(buffer, value, static_cast<std::size_t>(length));
    buffer[start] |= static_cast<std::uint8_t>(std::countr_zero(static_cast<std::uint64_t>(length)) << 6);
}

Result<Parsed> Parse(ByteView data) {
    if (data.empty()) return fail(ErrEOF);
    std::size_t length = std::size_t(1) << (data[0] >> 6);
    if (data.size() < length) return fail(ErrUnexpectedEOF);
    std::uint64_t value = data[0] & 0x3f;
    for (std::size_t i = 1; i < length; ++i) value = value << 8 | data[i];
    return Parsed{value, length};
}

} // namespace quicvarint

std::uint64_t Reader::varint() {
    if (error_) return 0;
    auto parsed = quicvarint::Parse(data_);
    if (!parsed) {
        error_ = parsed.error();
        return 0;
    }
    data_ = data_.subspan(parsed->length);
    return parsed->value;
}

std::uint64_t Reader::integer(std::size_t length) {
    std::uint64_t value = 0;
    for (std::uint8_t byte : bytes(length)) value = value << 8 | byte;
    return value;
}

ByteView Reader::bytes(std::uint64_t length) {
    if (error_) return {};
    if (length > data_.size()) {
        error_ = ErrEOF;
        return {};
    }
    ByteView taken = data_.first(length);
    data_ = data_.subspan(length);
    return taken;
}

void Reader::setError(platform::Error error) {
    if (!error_) error_ = std::move(error);
}

void appendBigEndian(Bytes& buffer, std::uint64_t value, std::size_t length) {
    for (std::size_t i = length; i-- > 0;) buffer.push_back(static_cast<std::uint8_t>(value >> (8 * i)));
}

} // namespace engine::quic
