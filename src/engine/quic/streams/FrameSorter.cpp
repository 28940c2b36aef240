/*
 * Holds received pieces in a map by offset, and Push copies in only the bytes that fall into gaps
 * between them. Bytes already held or already read win over later copies. PopNext hands out the
 * piece at the read position and moves that position to its end, so a gap there holds back
 * everything behind it.
 */
#include "engine/quic/streams/FrameSorter.h"

#include "engine/quic/wire/Varint.h"

#include <iterator>

namespace engine::quic {

namespace {

ByteCount endOf(const std::pair<const ByteCount, Bytes>& piece) {
    return piece.first + static_cast<ByteCount>(piece.second.size());
}

} // namespace

Result<> FrameSorter::Push(ByteView data, ByteCount offset) {
    const ByteCount end = offset + static_cast<ByteCount>(data.size());
    ByteCount start = std::max(offset, readPos_);
    while (start < end) {
        const auto next = queue_.upper_bound(start);
        const auto before = next == queue_.begin() ? queue_.end() : std::prev(next);
        const ByteCount gapStart = before == queue_.end() ? readPos_ : endOf(*before);
        const ByteCount gapEnd = next == queue_.end() ? maxByteCount : next->first;
        // The piece before already covers start, so the walk jumps to that piece's end and looks
        // again.
        if (start < gapStart) {
            start = gapStart;
            continue;
        }
        const ByteCount stop = std::min(end, gapEnd);
        const bool touchesBefore = start == gapStart, touchesNext = stop == gapEnd;
        // Data inside a gap splits it (+1), data at one edge only shrinks it (0), and data that
        // fills it closes it (-1). The first push of 10 to 20 makes 2 gaps; 0 to 10 then brings
        // them back to 1.
        gaps_ += 1 - touchesBefore - touchesNext;
        if (gaps_ > maxGaps) return fail("too many gaps in received data");

        // Many tiny pieces would cost far more memory than their data: they grow together.
        const ByteView piece =
            data.subspan(static_cast<std::size_t>(start - offset), static_cast<std::size_t>(stop - start));
        const bool grows = touchesBefore && before != queue_.end();
        Bytes& joined = grows ? before->second : queue_.emplace_hint(next, start, Bytes())->second;
        append(joined, piece);
        // A next piece of 1,024 bytes or more is not copied over, so two pieces may lie side by
        // side.
        if (touchesNext && next != queue_.end() && next->second.size() < smallPiece) {
            append(joined, next->second);
            queue_.erase(next);
        }
        start = stop;
    }
    return {};
}

Bytes FrameSorter::PopNext() {
    const auto first = queue_.begin();
    if (first == queue_.end() || first->first != readPos_) return {};
    Bytes data = std::move(first->second);
    readPos_ = first->first + static_cast<ByteCount>(data.size());
    queue_.erase(first);
    return data;
}

} // namespace engine::quic
