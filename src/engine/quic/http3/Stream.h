#pragma once
// The frames on one request's stream, for callers that can wait: HEADERS and DATA out, DATA and trailers in. One
// thread may read while another writes.

#include "engine/quic/http3/Message.h"
#include "engine/quic/http3/RawConn.h"
#include "engine/quic/http3/Trace.h"

namespace engine::http3 {

class Stream {
public:
    struct Settings {
        std::size_t maxHeaderBytes; // of the trailers
        std::function<void()> gotFirstResponseByte{};
        std::shared_ptr<quic::Recorder> recorder{};
    };
    /// `stream` must be one that `conn` tracks.
    Stream(std::shared_ptr<quic::SharedConnection> connection, std::shared_ptr<RawConn> conn,
           std::unique_ptr<quic::BlockingStream> stream, Settings settings);
    /// Gives up what is still open.
    ~Stream();
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    quic::StreamID StreamID() const { return stream_->id; }

    // MARK: sending

    Result<> WriteHeaders(std::span<const Field> fields);
    /// One DATA frame.
    StreamProgress Write(ByteView data);
    /// Queues a whole body with its trailers and ends the stream. Doesn't wait: the connection sends it as the server
    /// takes it.
    Result<> Finish(ByteView body, std::span<const Field> trailers);
    Result<> Close() { return bytes_->Close(); }
    void CancelWrite(ErrCode code) { bytes_->CancelWrite(static_cast<quic::StreamErrorCode>(code)); }
    void SetWriteDeadline(quic::Time deadline) { bytes_->SetWriteDeadline(deadline); }

    // MARK: receiving

    /// The next frame that matters. The payload of HEADERS and DATA is still to be read.
    Result<Frame> ParseNext();
    /// The payload of a HEADERS frame, which must be short enough. A call that failed by its deadline may be repeated.
    Result<ByteView> ReadPayload(const HeadersFrame& frame);
    /// What the DATA frames carry. The read that meets the trailers gives nothing, and no error.
    StreamProgress Read(std::span<std::uint8_t> buffer);
    std::uint64_t BytesRemainingInFrame() const { return bytesRemainingInFrame_; }
    /// Complete once Read has given ErrEOF.
    std::shared_ptr<const Headers> Trailers() const { return trailers_; }
    void CancelRead(ErrCode code) { bytes_->CancelRead(static_cast<quic::StreamErrorCode>(code)); }
    void SetReadDeadline(quic::Time deadline) { bytes_->SetReadDeadline(deadline); }

    /// Gives up both directions.
    void Cancel(ErrCode code);
    void CloseConnection(ErrCode code, const std::string& reason = "");
    const std::shared_ptr<quic::Recorder>& Recorder() const { return settings_.recorder; }

private:
    StreamProgress receive(std::span<std::uint8_t> buffer);
    Result<> parseTrailer();

    const std::shared_ptr<quic::SharedConnection> connection_;
    const std::shared_ptr<RawConn> conn_;
    const std::unique_ptr<quic::BlockingStream> bytes_;
    const quic::StreamPointer stream_; // the same, for use under the lock
    Settings settings_;

    FrameParser parser_;
    std::uint64_t bytesRemainingInFrame_ = 0; // of a DATA frame
    Bytes payload_; // of a HEADERS frame, as far as it is here
    std::optional<HeadersFrame> trailer_; // is being read
    bool parsedTrailer_ = false;
    const std::shared_ptr<Headers> trailers_ = std::make_shared<Headers>();
};

/// "http3: HEADERS frame too large: …"
platform::Error headersTooLarge(std::uint64_t length, std::size_t limit);

} // namespace engine::http3
