#pragma once
// Puts data that arrives at arbitrary offsets back in order: one for each stream and each level's handshake.

#include "engine/quic/wire/Errors.h"

#include <map>

namespace engine::quic {

class FrameSorter {
public:
    /// Keeps what is new of `data`. Fails once more than 1,000 gaps are open.
    Result<> Push(ByteView data, ByteCount offset);

    /// The next piece in order; empty when it has not arrived.
    Bytes PopNext();
    /// Where the next piece begins.
    ByteCount readPosition() const { return readPos_; }
    /// Is there anything left, at any offset?
    bool HasMoreData() const { return !queue_.empty(); }

private:
    static constexpr int maxGaps = 1000;
    static constexpr std::size_t smallPiece = 1024;

    std::map<ByteCount, Bytes> queue_; // by offset; pieces don't overlap
    ByteCount readPos_ = 0;
    int gaps_ = 1; // with the endless one behind the last piece
};

} // namespace engine::quic
