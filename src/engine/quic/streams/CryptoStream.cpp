/*
 * Carries handshake bytes both ways for each encryption level. Received frames are checked against
 * a limit and sorted by the queue, from which they are read in order. Written bytes are all kept
 * in one buffer, and toSend_ lists the ranges of it still to go out, in sending order. A
 * scrambling stream queues no range until its ClientHello can be parsed whole, then cuts pieces
 * out of it and sends them last; their offsets let the receiver put them back.
 */
#include "engine/quic/streams/CryptoStream.h"

#include "engine/quic/streams/ClientHello.h"

namespace engine::quic {

namespace {

constexpr ByteCount maxCryptoOffset = 3 * 16 * 1024;
constexpr ByteCount echHeadLength = 16;

} // namespace

Result<> CryptoStream::HandleCryptoFrame(const CryptoFrame& frame) {
    const ByteCount end = frame.Offset + static_cast<ByteCount>(frame.Data.size());
    if (end > maxCryptoOffset)
        return fail(transportError(
            TransportErrorCode::CRYPTO_BUFFER_EXCEEDED,
            fmt::format("received invalid offset {} on crypto stream, maximum allowed {}", end, maxCryptoOffset)));
    if (finished_) {
        // Finish succeeds only with an empty queue, so a frame that ends within what came before
        // is ignored as a repeat; one that reaches further is an error.
        if (end <= highestOffset_) return {}; // sent again
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION,
                                   "received crypto data after change of encryption level"));
    }
    highestOffset_ = std::max(highestOffset_, end);
    return queue_.Push(frame.Data, frame.Offset);
}

Result<> CryptoStream::Finish() {
    if (queue_.HasMoreData())
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION,
                                   "encryption level changed, but crypto stream has more data to read"));
    finished_ = true;
    return {};
}

Result<> CryptoStream::Write(ByteView message) {
    const auto start = static_cast<ByteCount>(written_.size());
    append(written_, message);
    if (scramble_) return scrambleClientHello();
    send({start, static_cast<ByteCount>(written_.size())});
    return {};
}

void CryptoStream::send(Range range) {
    if (range.start >= range.end) return;
    if (!toSend_.empty() && toSend_.back().end == range.start)
        toSend_.back().end = range.end;
    else
        toSend_.push_back(range);
}

// Sends the message with two pieces left out, then the pieces. In a message of 300 bytes with an
// 11-byte name at 100 and the ECH extension at 200, the cuts are 105 to 111 and 201 to 217. The
// queue becomes 0 to 105, 111 to 201, 217 to 300, 105 to 111, 201 to 217.
Result<> CryptoStream::scrambleClientHello() {
    auto found = findSNIAndECH(written_);
    // An incomplete message counts as success: scramble_ stays set and nothing is queued, so the
    // next Write parses the whole buffer again.
    if (!found) return found.error().is(ErrUnexpectedEOF) ? Result<>() : fail(found.error());
    scramble_ = false; // what is written later follows in order
    const auto end = static_cast<ByteCount>(written_.size());
    std::vector<Range> cuts;
    if (found->sni >= 0) cuts.push_back({found->sni + found->sniLength / 2, found->sni + found->sniLength});
    if (found->ech >= 0) cuts.push_back({found->ech + 1, std::min(found->ech + 1 + echHeadLength, end)});
    // The extensions may come in either order, but the loop below needs the cuts by ascending
    // offset.
    std::sort(cuts.begin(), cuts.end(), [](const Range& a, const Range& b) { return a.start < b.start; });

    ByteCount position = 0;
    for (Range& cut : cuts) {
        // Should the cuts overlap, the later one gives up the shared bytes, so that none is sent
        // twice.
        cut.start = std::max(cut.start, position);
        send({position, cut.start});
        position = std::max(position, cut.end);
    }
    send({position, end});
    // These bypass send, which would join a cut that reaches the message's end to the range just
    // before it and so undo the split.
    for (const Range& cut : cuts)
        if (cut.start < cut.end) toSend_.push_back(cut);
    return {};
}

std::optional<CryptoFrame> CryptoStream::PopCryptoFrame(ByteCount maxLen) {
    if (toSend_.empty()) return std::nullopt;
    Range& range = toSend_.front();
    CryptoFrame frame{.Offset = range.start};
    const ByteCount length = std::min(frame.MaxDataLen(maxLen), range.end - range.start);
    if (length == 0) return std::nullopt;
    const auto start = written_.begin() + range.start;
    frame.Data.assign(start, start + length);
    // A range that doesn't fit stays in front with its start moved on: after 60 bytes of 0 to 105,
    // the range 60 to 105 comes next.
    range.start += length;
    if (range.start == range.end) toSend_.pop_front();
    return frame;
}

CryptoStream newInitialCryptoStream(bool isClient) {
    return CryptoStream(isClient && !isTrueInEnvironment("VEXNORA_DISABLE_CLIENTHELLO_SCRAMBLING"));
}

Result<> CryptoStreamManager::HandleCryptoFrame(const CryptoFrame& frame, EncryptionLevel level) {
    if (level == EncryptionLevel::ZeroRTT)
        return fail("received CRYPTO frame with unexpected encryption level: " + String(level));
    return at(level).HandleCryptoFrame(frame);
}

Result<> CryptoStreamManager::Drop(EncryptionLevel level) {
    if (level != EncryptionLevel::Initial && level != EncryptionLevel::Handshake)
        bug("dropped unexpected encryption level: " + String(level));
    return at(level).Finish();
}

CryptoStream& CryptoStreamManager::at(EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial: return initialStream;
    case EncryptionLevel::Handshake: return handshakeStream;
    case EncryptionLevel::OneRTT: return oneRTTStream;
    case EncryptionLevel::ZeroRTT: break;
    }
    bug("unexpected encryption level: " + String(level));
}

} // namespace engine::quic
