#pragma once
// Writes big-endian integers and runs of bytes into a buffer of fixed size, never past its end.

#include "platform/Bytes.h"

#include <algorithm>
#include <concepts>
#include <optional>
#include <utility>

namespace coding {

/// A position in a buffer that belongs to the caller, whose size is the limit of what is written. What does
/// not fit is left out as a whole, and is remembered until `rewind`.
class ByteWriter {
public:
    explicit ByteWriter(std::span<std::uint8_t> buffer) : buffer_(buffer) {}

    std::size_t position() const { return position_; }
    std::size_t remaining() const { return buffer_.size() - position_; }
    platform::ByteView written() const { return buffer_.first(position_); }
    bool failed() const { return failed_; }

    template <std::unsigned_integral T>
    void write(T value) {
        if (std::span<std::uint8_t> place = claim(sizeof(T)); !place.empty()) put(place, value);
    }
    void write(platform::ByteView bytes) {
        if (std::span<std::uint8_t> place = claim(bytes.size()); !place.empty())
            std::ranges::copy(bytes, place.begin());
    }

    /// Replaces an integer that was written before, at `position`: a length that is known only later.
    template <std::unsigned_integral T>
    void rewrite(std::size_t position, T value) {
        if (position + sizeof(T) <= position_) put(buffer_.subspan(position, sizeof(T)), value);
    }

    /// Forgets everything from `position` on, a failure included.
    void rewind(std::size_t position) {
        position_ = std::min(position, position_);
        failed_ = false;
    }

private:
    /// The next `count` bytes; none when they do not fit.
    std::span<std::uint8_t> claim(std::size_t count) {
        if (failed_ || count > buffer_.size() - position_) {
            failed_ = true;
            return {};
        }
        position_ += count;
        return buffer_.subspan(position_ - count, count);
    }
    template <class T>
    static void put(std::span<std::uint8_t> place, T value) {
        for (std::size_t i = 0; i < sizeof(T); ++i)
            place[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof(T) - 1 - i)));
    }

    std::span<std::uint8_t> buffer_;
    std::size_t position_ = 0;
    bool failed_ = false;
};

/// A ByteWriter for formats that name their failures: it keeps the first one until `rewind`.
template <class Failure>
class MessageWriter : public ByteWriter {
public:
    using ByteWriter::ByteWriter;

    void fail(Failure failure) {
        if (!failure_) failure_ = std::move(failure);
    }
    /// Fails unless there is room for `count` bytes.
    void need(std::size_t count, Failure failure) {
        if (remaining() < count) fail(std::move(failure));
    }
    const std::optional<Failure>& failure() const { return failure_; }

    void rewind(std::size_t position) {
        ByteWriter::rewind(position);
        failure_.reset();
    }

private:
    std::optional<Failure> failure_;
};

} // namespace coding
