#include "engine/quic/streams/FrameSorter.h"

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
        if (start < gapStart) {
            start = gapStart;
            continue;
        }
        const ByteCount stop = std::min(end, gapEnd);
        const bool touchesBefore = start == gapStart, touchesNext = stop == gapEnd;
        gaps_ += 1 - touchesBefore - touchesNext;
        if (gaps_ > maxGaps) return fail("too many gaps in received data");

        // Many tiny pieces would cost far more memory than their data: they grow together.
        const ByteView piece =
            data.subspan(static_cast<std::size_t>(start - offset), static_cast<std::size_t>(stop - start));
        if (touchesBefore && before != queue_.end()) {
            before->second.insert(before->second.end(), piece.begin(), piece.end());
        } else {
            Bytes& added = queue_.emplace_hint(next, start, Bytes(piece.begin(), piece.end()))->second;
            if (touchesNext && next != queue_.end() && next->second.size() < smallPiece) {
                added.insert(added.end(), next->second.begin(), next->second.end());
                queue_.erase(next);
            }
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
