#pragma once
// Streams for callers that can wait, from any thread: reading and writing block until there is progress, the stream
// ends, or the deadline passes. Two calls in the same direction run one after the other.

#include "engine/quic/net/StreamDeadline.h"

namespace engine::quic {

/// How much was read or written before the error, if there was one.
struct StreamProgress {
    std::size_t count = 0;
    std::optional<platform::Error> error{};
};

class BlockingSendStream {
public:
    BlockingSendStream(std::shared_ptr<SharedConnection> conn, StreamPointer stream)
        : conn_(std::move(conn)), stream_(std::move(stream)), deadline_(conn_->Context().clock()) {}

    quic::StreamID StreamID() const { return stream_->id; }
    /// For use under the connection's lock.
    const StreamPointer& Core() const { return stream_; }

    /// Returns when all but a packet's worth is in packets. What is left of a write that fails is not sent.
    StreamProgress Write(ByteView data);
    /// Ends the stream behind what was written.
    Result<> Close();
    /// Resets the stream; a waiting write fails.
    void CancelWrite(StreamErrorCode);
    /// `noTime` for none. A write that waits follows it too.
    void SetWriteDeadline(Time deadline) { deadline_.set(deadline); }
    /// Ends when writing is over: plainly after Close, otherwise with the StreamError or the connection's error.
    /// Its callbacks may run on the connection's thread: there, nothing new can arrive to wait for.
    platform::Context Context() const;

private:
    const std::shared_ptr<SharedConnection> conn_;
    const StreamPointer stream_;
    StreamDeadline deadline_;
    std::mutex writeOnce_;
};

class BlockingReceiveStream {
public:
    BlockingReceiveStream(std::shared_ptr<SharedConnection> conn, StreamPointer stream)
        : conn_(std::move(conn)), stream_(std::move(stream)), deadline_(conn_->Context().clock()) {}

    quic::StreamID StreamID() const { return stream_->id; }

    /// At least one byte, or the end: ErrEOF behind the last byte of the stream.
    StreamProgress Read(std::span<std::uint8_t> buffer);
    /// Gives up reading and asks the server to stop sending; a waiting read fails.
    void CancelRead(StreamErrorCode);
    /// `noTime` for none. A read that waits follows it too. Once it has passed, data that is there stays unread.
    void SetReadDeadline(Time deadline) { deadline_.set(deadline); }

private:
    const std::shared_ptr<SharedConnection> conn_;
    const StreamPointer stream_;
    StreamDeadline deadline_;
    std::mutex readOnce_;
};

/// Both directions.
class BlockingStream : public BlockingSendStream, public BlockingReceiveStream {
public:
    BlockingStream(const std::shared_ptr<SharedConnection>& conn, const StreamPointer& stream)
        : BlockingSendStream(conn, stream), BlockingReceiveStream(conn, stream) {}

    using BlockingSendStream::StreamID;
    void SetDeadline(Time deadline) {
        SetReadDeadline(deadline);
        SetWriteDeadline(deadline);
    }
};

/// Waits until the server allows one more stream. Those who wait are served in the order of their calls.
Result<std::unique_ptr<BlockingStream>> OpenStreamSync(const platform::Context&, std::shared_ptr<SharedConnection>);
/// Fails with StreamLimitReachedError rather than wait.
Result<std::unique_ptr<BlockingSendStream>> OpenUniStream(std::shared_ptr<SharedConnection>);
/// The server's next stream, in the order of the IDs.
Result<std::unique_ptr<BlockingReceiveStream>> AcceptUniStream(const platform::Context&,
                                                               std::shared_ptr<SharedConnection>);

/// Waits while too many datagrams wait to be sent.
Result<> SendDatagram(const SharedConnection&, ByteView payload);
/// Waits for one. What arrived before the connection ended can still be had.
Result<Bytes> ReceiveDatagram(const platform::Context&, const SharedConnection&);

} // namespace engine::quic
