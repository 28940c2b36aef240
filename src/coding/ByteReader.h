#pragma once
// Reads what came from the network: big-endian integers and runs of bytes, never past the end.

#include "platform/Bytes.h"

#include <concepts>
#include <optional>
#include <utility>

namespace coding {

/// A position in bytes that belong to the caller. Reading past the end gives zeros and an empty run, moves to
/// the end, and is remembered, so a group of fields needs one look at `failed`:
///
///     ByteReader reader(packet);
///     auto type = reader.read<std::uint16_t>();
///     auto length = reader.read<std::uint16_t>();
///     auto data = reader.take(length);
///     if (reader.failed()) return fail("message too short");
class ByteReader {
public:
    explicit ByteReader(platform::ByteView data, std::size_t position = 0) : data_(data), position_(position) {
        if (position > data.size()) fail();
    }

    platform::ByteView data() const { return data_; }
    std::size_t position() const { return position_; }
    std::size_t remaining() const { return data_.size() - position_; }
    bool failed() const { return failed_; }

    template <std::unsigned_integral T>
    T read() {
        T value = 0;
        for (std::uint8_t byte : take(sizeof(T))) value = static_cast<T>(std::uint64_t(value) << 8 | byte);
        return value;
    }

    platform::ByteView take(std::size_t count) {
        if (count > remaining()) {
            fail();
            return {};
        }
        position_ += count;
        return data_.subspan(position_ - count, count);
    }

    /// Gives up on the rest of the data.
    void fail() {
        failed_ = true;
        position_ = data_.size();
    }

private:
    platform::ByteView data_;
    std::size_t position_;
    bool failed_ = false;
};

/// A ByteReader for formats that name their failures: it keeps the first one, and everything read after that
/// is empty. So a decoder reads straight on, and asks once at the end.
template <class Failure>
class MessageReader : public ByteReader {
public:
    using ByteReader::ByteReader;

    void fail(Failure failure) {
        if (!failure_) failure_ = std::move(failure);
        ByteReader::fail();
    }
    /// Fails unless `count` bytes are left.
    void need(std::size_t count, Failure failure) {
        if (remaining() < count) fail(std::move(failure));
    }
    const std::optional<Failure>& failure() const { return failure_; }

private:
    std::optional<Failure> failure_;
};

} // namespace coding
