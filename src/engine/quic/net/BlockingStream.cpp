#include "engine/quic/net/BlockingStream.h"

namespace engine::quic {

using platform::Context;

namespace {

struct DeadlineError {};

constexpr ByteCount bufferedTail = maxPacketBufferSize;

/// Why a wait on `context` was in vain.
platform::Error reasonOf(const Context& context) {
    const platform::Error error = context.error().value_or(platform::ErrDeadlineExceeded);
    return error.is(platform::ErrDeadlineExceeded) ? ErrStreamDeadline : error;
}

/// Waits until `attempt` gives something; it is called under the connection's lock.
template <class T>
Result<T> waitFor(const Context& context, const Conn& conn,
                  const std::function<Result<std::optional<T>>(Connection&)>& attempt) {
    std::optional<Result<T>> outcome;
    const auto tryOnce = [&](Connection& connection) {
        auto result = attempt(connection);
        if (!result)
            outcome = fail(result.error());
        else if (*result)
            outcome = std::move(**result);
        return outcome.has_value();
    };
    if (!conn.attempt(context, tryOnce) && !outcome) return fail(context.error().value_or(ErrClosed));
    return std::move(*outcome);
}

} // namespace

const platform::Error ErrStreamDeadline =
    platform::Error::with(DeadlineError{}, "deadline exceeded", {platform::ErrDeadlineExceeded});

BlockingStream::Progress BlockingStream::Read(const Context& context, std::span<std::uint8_t> buffer) {
    std::lock_guard turn(readOnce_);
    Progress progress;
    if (buffer.empty()) return progress;
    const bool ended = conn_->attempt(context, [&](Connection&) {
        auto read = stream_->receive->Read(buffer);
        progress = {read.count, std::move(read.error)};
        return progress.count > 0 || progress.error;
    });
    if (!ended) progress.error = reasonOf(context);
    return progress;
}

BlockingStream::Progress BlockingStream::Write(const Context& context, ByteView data) {
    std::lock_guard turn(writeOnce_);
    SendStream& stream = *stream_->send;
    std::optional<platform::Error> error;
    ByteCount start = 0;
    conn_->with([&](Connection&) {
        start = stream.Offset() + stream.Unsent();
        if (auto taken = stream.Write(data); !taken) error = taken.error();
    });
    if (error) return {0, error};
    const bool settled = conn_->wait(context, [&] { return stream.Error() || stream.Unsent() <= bufferedTail; });
    Progress progress{data.size()};
    conn_->with([&](Connection&) {
        progress.error = settled ? stream.Error() : reasonOf(context);
        if (!progress.error) return;
        stream.Withdraw();
        progress.count = static_cast<std::size_t>(std::max<ByteCount>(0, stream.Offset() - start));
    });
    return progress;
}

Result<> BlockingStream::Close() {
    Result<> closed;
    conn_->with([&](Connection&) { closed = stream_->send->Close(); });
    return closed;
}
void BlockingStream::CancelRead(StreamErrorCode code) {
    conn_->with([&](Connection&) { stream_->receive->CancelRead(code); });
}
void BlockingStream::CancelWrite(StreamErrorCode code) {
    conn_->with([&](Connection&) { stream_->send->CancelWrite(code); });
}

Result<BlockingStreamPointer> OpenStreamSync(const Context& context, std::shared_ptr<Conn> conn) {
    auto opened = std::make_shared<std::optional<Result<StreamPointer>>>();
    std::uint64_t ticket = 0;
    conn->with([&](Connection& connection) {
        ticket = connection.Streams().OpenStreamSync(
            [opened](Result<StreamPointer> stream) { *opened = std::move(stream); });
    });
    conn->attempt(context, [&](Connection&) { return opened->has_value(); });
    conn->with([&](Connection& connection) { connection.Streams().CancelOpen(ticket); });
    if (!*opened) return fail(context.error().value_or(platform::ErrDeadlineExceeded));
    if (!**opened) return fail((*opened)->error());
    return std::make_unique<BlockingStream>(std::move(conn), std::move(***opened));
}

Result<BlockingStreamPointer> OpenUniStream(std::shared_ptr<Conn> conn) {
    Result<StreamPointer> opened;
    conn->with([&](Connection& connection) { opened = connection.Streams().OpenStream(StreamType::Uni); });
    if (!opened) return fail(opened.error());
    return std::make_unique<BlockingStream>(std::move(conn), std::move(*opened));
}

Result<BlockingStreamPointer> AcceptUniStream(const Context& context, std::shared_ptr<Conn> conn) {
    auto accepted =
        waitFor<StreamPointer>(context, *conn, [](Connection& connection) -> Result<std::optional<StreamPointer>> {
            if (connection.Error()) return fail(*connection.Error());
            auto stream = connection.Streams().AcceptStream(StreamType::Uni);
            return stream ? std::optional(std::move(stream)) : std::nullopt;
        });
    if (!accepted) return fail(accepted.error());
    return std::make_unique<BlockingStream>(std::move(conn), std::move(*accepted));
}

Result<> SendDatagram(const Context& context, const Conn& conn, ByteView payload) {
    auto sent = waitFor<bool>(context, conn, [&](Connection& connection) -> Result<std::optional<bool>> {
        auto added = connection.SendDatagram(payload);
        if (added) return true;
        return added.error().is(ErrDatagramQueueFull) ? Result<std::optional<bool>>() : fail(added.error());
    });
    return sent ? Result<>() : fail(sent.error());
}

Result<Bytes> ReceiveDatagram(const Context& context, const Conn& conn) {
    return waitFor<Bytes>(context, conn, [](Connection& connection) { return connection.ReceiveDatagram(); });
}

} // namespace engine::quic
