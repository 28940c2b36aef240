#pragma once
// A stream for callers that can wait, from any thread: reading and writing block until there is progress, the stream
// ends, or the context does.

#include "engine/quic/net/Conn.h"

#include <mutex>

namespace engine::quic {

/// The context's deadline passed during a Read or Write; is also platform::ErrDeadlineExceeded.
extern const platform::Error ErrStreamDeadline;

class BlockingStream {
public:
    BlockingStream(std::shared_ptr<Conn> conn, StreamPointer stream)
        : conn_(std::move(conn)), stream_(std::move(stream)) {}

    StreamID ID() const { return stream_->id; }

    /// What was read or written before the error, if there was one.
    struct Progress {
        std::size_t count = 0;
        std::optional<platform::Error> error{};
    };
    /// At least one byte; ErrEOF at the end of the stream.
    Progress Read(const platform::Context&, std::span<std::uint8_t> buffer);
    /// Returns when all but a packet's worth is in packets. What is left of a write that fails is not sent.
    Progress Write(const platform::Context&, ByteView data);

    /// Ends the sending direction.
    Result<> Close();
    void CancelRead(StreamErrorCode);
    void CancelWrite(StreamErrorCode);

private:
    const std::shared_ptr<Conn> conn_;
    const StreamPointer stream_;
    std::mutex readOnce_, writeOnce_; // further calls wait for their turn
};
using BlockingStreamPointer = std::unique_ptr<BlockingStream>;

/// Waits until the server allows one more stream.
Result<BlockingStreamPointer> OpenStreamSync(const platform::Context&, std::shared_ptr<Conn>);
/// Fails with StreamLimitReachedError rather than wait.
Result<BlockingStreamPointer> OpenUniStream(std::shared_ptr<Conn>);
/// The server's next stream.
Result<BlockingStreamPointer> AcceptUniStream(const platform::Context&, std::shared_ptr<Conn>);

/// Waits while too many datagrams wait to be sent.
Result<> SendDatagram(const platform::Context&, const Conn&, ByteView payload);
/// Waits for one.
Result<Bytes> ReceiveDatagram(const platform::Context&, const Conn&);

} // namespace engine::quic
