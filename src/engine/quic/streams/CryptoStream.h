#pragma once
// The handshake's messages as they travel in CRYPTO frames: one stream in each direction per encryption level.
// The client's first message goes out scrambled, so that the server's name never stands whole in one frame.

#include "engine/quic/streams/FrameSorter.h"
#include "engine/quic/wire/Frames.h"

#include <deque>

namespace engine::quic {

class CryptoStream {
public:
    /// With `scramble`, nothing can be sent before the whole ClientHello was written.
    explicit CryptoStream(bool scramble = false) : scramble_(scramble) {}

    // MARK: receiving

    /// Failures end the connection.
    Result<> HandleCryptoFrame(const CryptoFrame&);
    /// The next piece in order; empty when it has not arrived.
    Bytes GetCryptoData() { return queue_.PopNext(); }
    /// The level's keys are gone. Fails when something was not read.
    Result<> Finish();

    // MARK: sending

    Result<> Write(ByteView message);
    bool HasData() const { return !toSend_.empty(); }
    /// A frame of at most `maxLen` bytes; nothing when there is no data or no room.
    std::optional<CryptoFrame> PopCryptoFrame(ByteCount maxLen);

private:
    struct Range {
        ByteCount start;
        ByteCount end;
    };
    Result<> scrambleClientHello();
    void send(Range);

    FrameSorter queue_;
    ByteCount highestOffset_ = 0;
    bool finished_ = false;

    bool scramble_;
    Bytes written_; // everything: a handshake is a few kilobytes
    std::deque<Range> toSend_;
};

/// The client's holds back the second half of the server's name and most of the encrypted-ClientHello extension's head,
/// unless the environment's VEXNORA_DISABLE_CLIENTHELLO_SCRAMBLING is true.
CryptoStream newInitialCryptoStream(bool isClient);

/// The three streams of a connection. Early data has none: asking for its stream is a fault of ours, receiving a frame
/// for it is one of the peer's.
class CryptoStreamManager {
public:
    explicit CryptoStreamManager(Perspective perspective)
        : initialStream(newInitialCryptoStream(perspective == Perspective::Client)) {}

    /// Failures end the connection.
    Result<> HandleCryptoFrame(const CryptoFrame&, EncryptionLevel);
    /// The next piece in order; empty when it has not arrived.
    Bytes GetCryptoData(EncryptionLevel level) { return at(level).GetCryptoData(); }
    /// The keys of the Initial or the Handshake level are gone. Fails when something was not read.
    Result<> Drop(EncryptionLevel);

    CryptoStream& at(EncryptionLevel);

    CryptoStream initialStream;
    CryptoStream handshakeStream;
    CryptoStream oneRTTStream;
};

} // namespace engine::quic
