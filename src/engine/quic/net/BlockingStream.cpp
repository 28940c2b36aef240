/*
 * Gives the connection's streams and datagrams calls that wait. State is touched under the
 * connection's lock, through `with` for a single step or through `attempt`, which is given a
 * condition to wait for along with a context or deadline. Writers take turns on one mutex and
 * readers on another, so a read and a write can wait side by side. Opening and accepting streams
 * follow the same pattern.
 */
#include "engine/quic/net/BlockingStream.h"

#include "engine/quic/conn/DatagramQueue.h"

namespace engine::quic {

using platform::Context;

namespace {

// Write returns once no more than this is left unsent, so the stream has something to send while
// the caller prepares more.
constexpr ByteCount bufferedTail = maxPacketBufferSize;

/// Waits until `attempt` gives something; it is called under the connection's lock.
template <class T>
Result<T> waitFor(const Context& context, const SharedConnection& conn,
                  const std::function<Result<std::optional<T>>(StreamConnection&)>& attempt) {
    // Stays empty while `attempt` has neither a value nor an error, which means another try.
    std::optional<Result<T>> outcome;
    const auto tryOnce = [&](StreamConnection& connection) {
        auto result = attempt(connection);
        if (!result)
            outcome = fail(result.error());
        else if (*result)
            outcome = std::move(**result);
        return outcome.has_value();
    };
    // An outcome that was reached counts even if the wait itself failed. ErrClosed stands for a
    // wait that ended without an error in the context.
    if (!conn.attempt(context, tryOnce) && !outcome) return fail(context.error().value_or(ErrClosed));
    return std::move(*outcome);
}

} // namespace

StreamProgress BlockingSendStream::Write(ByteView data) {
    // Held for the whole call, so that the bytes of two writers don't mix and `start` stays the
    // beginning of this one's data.
    std::lock_guard turn(writeOnce_);
    SendStream& stream = *stream_->send;
    StreamProgress progress;
    const bool late = deadline_.passed();
    ByteCount start = 0;
    conn_->with([&](StreamConnection&) {
        // The offset at which this call's data begins: all that was sent before plus what is still
        // queued.
        start = stream.Offset() + stream.Unsent();
        // Past the deadline an empty write still brings out the stream's own error, which outranks
        // ErrStreamDeadline.
        if (auto taken = stream.Write(late ? ByteView() : data); !taken) progress.error = taken.error();
    });
    if (!progress.error && late) progress.error = ErrStreamDeadline;
    if (progress.error || data.empty()) return progress;

    const auto isBuffered = [&] { return stream.Unsent() <= bufferedTail; };
    progress.error = deadline_.attempt(*conn_, [&](StreamConnection& connection) {
        // The connection's error has to end the wait as well, since a stream may have none of its
        // own by then.
        return stream.Error() || isBuffered() || connection.Streams().Error();
    });
    conn_->with([&](StreamConnection& connection) {
        if (stream.Error())
            progress.error = stream.Write({}).error();
        else if (!progress.error && !isBuffered()) // closed meanwhile, it has no error of its own
            progress.error = connection.Streams().Error();
        // Takes back what hasn't gone out and reports the rest. With a start of 1000 and 3000
        // returned, 2000 bytes count as written; a value below start counts as 0.
        if (progress.error)
            progress.count = static_cast<std::size_t>(std::max<ByteCount>(0, stream.Withdraw(start) - start));
    });
    // An error that cost none of the data is dropped, and the write counts as complete.
    if (!progress.error || progress.count == data.size()) return {data.size()};
    return progress;
}

Result<> BlockingSendStream::Close() {
    Result<> closed;
    conn_->with([&](StreamConnection&) { closed = stream_->send->Close(); });
    return closed;
}

void BlockingSendStream::CancelWrite(StreamErrorCode code) {
    conn_->with([&](StreamConnection&) { stream_->send->CancelWrite(code); });
}

Context BlockingSendStream::Context() const {
    std::optional<platform::Context> context;
    conn_->with([&](StreamConnection&) { context = stream_->send->Context(conn_->Context()); });
    return *context;
}

StreamProgress BlockingReceiveStream::Read(std::span<std::uint8_t> buffer) {
    std::lock_guard turn(readOnce_);
    const bool late = deadline_.passed();
    StreamProgress progress;
    const auto error = deadline_.attempt(*conn_, [&](StreamConnection&) {
        // After the deadline the span is empty: no data is taken, but an error of the stream still
        // shows.
        auto read = stream_->receive->Read(late ? std::span<std::uint8_t>() : buffer);
        progress = {read.count, std::move(read.error)};
        return progress.count > 0 || progress.error || late || buffer.empty();
    });
    if (error) progress.error = error;
    // Reading into an empty buffer is no failure, even when late.
    if (late && !progress.error && !buffer.empty()) progress.error = ErrStreamDeadline;
    return progress;
}

void BlockingReceiveStream::CancelRead(StreamErrorCode code) {
    conn_->with([&](StreamConnection&) { stream_->receive->CancelRead(code); });
}

Result<std::unique_ptr<BlockingStream>> OpenStreamSync(const Context& context, std::shared_ptr<SharedConnection> conn) {
    // Shared with the callback, so the result has a place to go however long the callback is kept.
    auto opened = std::make_shared<std::optional<Result<StreamPointer>>>();
    std::uint64_t ticket = 0;
    conn->with([&](StreamConnection& connection) {
        // A context that has ended queues no request, unless the connection has failed: then its
        // error is fetched instead.
        if (context.done() && !connection.Streams().Error()) return;
        ticket = connection.Streams().OpenStreamSync(
            [opened](Result<StreamPointer> stream) { *opened = std::move(stream); });
    });
    conn->attempt(context, [&](StreamConnection&) { return opened->has_value(); });
    // A stream may still arrive between the end of the wait and this call, so the result is looked
    // at only afterwards.
    conn->with([&](StreamConnection& connection) { connection.Streams().CancelOpen(ticket); });
    if (!*opened) return fail(context.error().value_or(platform::ErrDeadlineExceeded));
    if (!**opened) return fail((*opened)->error());
    return std::make_unique<BlockingStream>(std::move(conn), std::move(***opened));
}

Result<std::unique_ptr<BlockingSendStream>> OpenUniStream(std::shared_ptr<SharedConnection> conn) {
    Result<StreamPointer> opened;
    conn->with([&](StreamConnection& connection) { opened = connection.Streams().OpenStream(StreamType::Uni); });
    if (!opened) return fail(opened.error());
    return std::make_unique<BlockingSendStream>(std::move(conn), std::move(*opened));
}

Result<std::unique_ptr<BlockingReceiveStream>> AcceptUniStream(const Context& context,
                                                               std::shared_ptr<SharedConnection> conn) {
    auto accepted = waitFor<StreamPointer>(context, *conn, [](StreamConnection& connection) {
        StreamsMap& streams = connection.Streams();
        auto stream = streams.AcceptStream(StreamType::Uni);
        // Asked only when no stream is waiting, so those that came before the failure are still
        // handed out.
        if (!stream && streams.Error()) return Result<std::optional<StreamPointer>>(fail(*streams.Error()));
        return Result<std::optional<StreamPointer>>(stream ? std::optional(std::move(stream)) : std::nullopt);
    });
    if (!accepted) return fail(accepted.error());
    return std::make_unique<BlockingReceiveStream>(std::move(conn), std::move(*accepted));
}

Result<> SendDatagram(const SharedConnection& conn, ByteView payload) {
    auto sent = waitFor<bool>(conn.Context(), conn, [&](StreamConnection& connection) -> Result<std::optional<bool>> {
        auto added = connection.SendDatagram(payload);
        if (added) return true;
        // A full queue gives an empty result, and waitFor tries again; any other error ends the
        // call.
        return added.error().is(ErrDatagramQueueFull) ? Result<std::optional<bool>>() : fail(added.error());
    });
    return sent ? Result<>() : fail(sent.error());
}

Result<Bytes> ReceiveDatagram(const Context& context, const SharedConnection& conn) {
    return waitFor<Bytes>(context, conn, [](StreamConnection& connection) { return connection.ReceiveDatagram(); });
}

} // namespace engine::quic
