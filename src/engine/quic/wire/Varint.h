#pragma once
// QUIC's variable-length integers, and a reader of wire fields that can't run past its end.

#include "engine/quic/wire/Errors.h"

namespace engine::quic::quicvarint {

inline constexpr std::uint64_t Max = (std::uint64_t(1) << 62) - 1;

/// Bytes of the shortest encoding: 1, 2, 4 or 8. `value` must not exceed Max, here and below.
ByteCount Len(std::uint64_t value);

void Append(Bytes& buffer, std::uint64_t value);
/// In exactly `length` bytes, for fields whose size must be known before their value.
void AppendWithLen(Bytes& buffer, std::uint64_t value, ByteCount length);

struct Parsed {
    std::uint64_t value;
    std::size_t length;
};
/// The integer at the start of `data`; ErrEOF when that is empty, ErrUnexpectedEOF when it ends inside.
Result<Parsed> Parse(ByteView data);

/// Takes bytes one by one from `next`, a function that returns a Result<std::uint8_t>, and never one too many.
template <class Next>
Result<std::uint64_t> Read(Next&& next) {
    Result<std::uint8_t> first = next();
    if (!first) return fail(first.error());
    std::uint64_t value = *first & 0x3f;
    for (int left = (1 << (*first >> 6)) - 1; left > 0; --left) {
        Result<std::uint8_t> byte = next();
        if (!byte) return fail(byte.error());
        value = value << 8 | *byte;
    }
    return value;
}

/// Makes `read`, which fills a buffer as far as it can and returns a `count` and an optional `error`, a source for
/// Read.
template <class ReadSome>
auto ByteReader(ReadSome read) {
    return [read = std::move(read)]() mutable -> Result<std::uint8_t> {
        for (;;) {
            std::uint8_t byte = 0;
            auto [count, error] = read(std::span(&byte, 1));
            if (count == 1 && (!error || error->is(ErrEOF))) return byte;
            if (error) return fail(*error);
        }
    };
}

} // namespace engine::quic::quicvarint

namespace engine::quic {

/// Reads fields one after another. After the first failure every read gives zeros or nothing, so that callers
/// may read a whole record and ask for the error once.
class Reader {
public:
    explicit Reader(ByteView data) : data_(data), size_(data.size()) {}

    std::uint64_t varint();
    /// Big-endian, `length` bytes, 8 at the most.
    std::uint64_t integer(std::size_t length);
    std::uint8_t byte() { return static_cast<std::uint8_t>(integer(1)); }
    ByteView bytes(std::uint64_t length);
    ByteView rest() { return bytes(data_.size()); }

    std::size_t remaining() const { return data_.size(); }
    std::size_t consumed() const { return size_ - data_.size(); }

    /// Keeps the first error only.
    void setError(platform::Error error);
    const std::optional<platform::Error>& error() const { return error_; }

private:
    ByteView data_;
    std::size_t size_;
    std::optional<platform::Error> error_;
};

void appendBigEndian(Bytes& buffer, std::uint64_t value, std::size_t length);
inline void append(Bytes& buffer, ByteView bytes) { buffer.insert(buffer.end(), bytes.begin(), bytes.end()); }

} // namespace engine::quic
