/*
 * Keeps the connection-wide state of HTTP/3 on one QUIC connection. The constructor announces our
 * settings on a control stream; from then on `Process` does the work of each turn: it reads the
 * server's unidirectional streams, sorts datagrams into the queues of their requests, cancels
 * requests whose context has ended and drops finished ones. Frames on the server's control stream
 * set `serverSettings_` and `maxStreamID_`, which decide whether datagrams are received and
 * whether more requests may start. A handler that returns false makes `Process` forget that
 * stream, and `stop` closes the whole connection besides.
 */
#include "engine/quic/http3/RawConn.h"

#include "engine/quic/http3/Trace.h"

#include <algorithm>
#include <array>

namespace engine::http3 {

namespace {

namespace type {
constexpr std::uint64_t control = 0x00, push = 0x01, qpackEncoder = 0x02, qpackDecoder = 0x03;
}

const platform::Error shuttingDown{"connection in graceful shutdown"};

} // namespace

void cancelStream(quic::Stream& stream, ErrCode code) {
    stream.send->CancelWrite(static_cast<quic::StreamErrorCode>(code));
    stream.receive->CancelRead(static_cast<quic::StreamErrorCode>(code));
}

RawConn::RawConn(quic::StreamConnection& connection, const Settings& settings)
    : connection_(connection), enableDatagrams_(settings.EnableDatagrams), logger_(settings.Logger),
      recorder_(newRecorder(connection.EventTrace())) {
    openControlStream(settings);
}

void RawConn::CloseWithError(ErrCode code, const std::string& reason) {
    connection_.CloseWithError(static_cast<quic::ApplicationErrorCode>(code), reason);
}

void RawConn::openControlStream(const Settings& settings) {
    Bytes data;
    // The stream's type must come before its first frame. Both go into one buffer and out in one
    // write: type 0x00 is a single zero byte, and the SETTINGS frame follows it.
    quic::quicvarint::Append(data, type::control);
    const SettingsFrame frame{.MaxFieldSectionSize = static_cast<std::int64_t>(settings.MaxResponseHeaderBytes),
                              .Datagram = settings.EnableDatagrams,
                              .Other = settings.AdditionalSettings};
    Append(data, frame);
    Result<quic::StreamPointer> stream = connection_.Streams().OpenStream(quic::StreamType::Uni);
    if (stream) {
        recordEvent(recorder_, [&] {
            auto ifOn = [](bool on) { return on ? std::optional(true) : std::nullopt; };
            return trace::FrameCreated{(*stream)->id, trace::rawInfo(data.size()),
                                       trace::SettingsFrame{frame.MaxFieldSectionSize, ifOn(frame.Datagram),
                                                            ifOn(frame.ExtendedConnect), frame.Other}};
        });
    }
    // A stream that can't be opened and a write that fails end the same way. The constructor has
    // no result to return, so the failure shows as the closed connection.
    const Result<> written = stream ? (*stream)->send->Write(data) : fail(stream.error());
    if (written) return; // the stream stays open as long as the connection
    logger_.Debugf("setting up connection failed error={}", written.error().text());
    CloseWithError(ErrCode::H3_INTERNAL_ERROR);
}

// MARK: request streams

Result<> RawConn::MayOpenStream() const {
    // Request streams have the IDs 0, 4, 8 and so on, so the next one follows from the highest
    // seen. After stream 8, a GOAWAY with 12 refuses the next request, while one with 16 still
    // lets it through. Nothing is reserved here, which is why `TrackStream` compares again with
    // the real ID.
    const quic::StreamID next = lastStreamID_ < 0 ? 0 : lastStreamID_ + 4;
    if (maxStreamID_ >= 0 && next >= maxStreamID_) return fail(shuttingDown);
    return {};
}

Result<> RawConn::TrackStream(const quic::StreamPointer& stream) {
    if (connection_.Error()) return fail(*connection_.Error());
    // Raised before the GOAWAY check, because a refused stream has used up its ID as well.
    lastStreamID_ = std::max(lastStreamID_, stream->id);
    if (maxStreamID_ >= 0 && stream->id >= maxStreamID_) { // the GOAWAY came while the stream was being opened
        cancelStream(*stream, ErrCode::H3_REQUEST_CANCELLED);
        return fail(shuttingDown);
    }
    streams_.push_back({stream});
    return {};
}

RawConn::RequestStream* RawConn::find(quic::StreamID id) {
    // The entries live in a std::list, so a pointer to one survives additions and the removal of
    // others. It's good until `clearStreams` removes that very entry.
    auto found = std::find_if(streams_.begin(), streams_.end(), [&](auto& entry) { return entry.stream->id == id; });
    return found == streams_.end() ? nullptr : &*found;
}

void RawConn::CancelWith(quic::StreamID id, std::optional<platform::Context> context) {
    if (RequestStream* entry = find(id)) entry->context = std::move(context);
}

platform::Instant RawConn::NextDeadline() const {
    platform::Instant next = platform::never;
    for (const RequestStream& entry : streams_)
        if (entry.context) next = std::min(next, entry.context->deadline());
    return next;
}

void RawConn::clearStreams() {
    // One ended direction isn't enough: a response may be complete while the body is still being
    // sent. The check for a drained connection follows a removal; a GOAWAY that finds no request
    // in use is dealt with in `handleGoAway`.
    const std::size_t cleared = streams_.remove_if(
        [](const RequestStream& entry) { return entry.stream->send->HasEnded() && entry.stream->receive->HasEnded(); });
    if (cleared > 0) closeWhenDrained();
}

/// After a GOAWAY, the last request ends the connection.
void RawConn::closeWhenDrained() {
    if (maxStreamID_ >= 0 && streams_.empty()) CloseWithError(ErrCode::H3_NO_ERROR);
}

void RawConn::Process() {
    while (quic::StreamPointer stream = connection_.Streams().AcceptStream(quic::StreamType::Uni)) {
        peerStreams_.push_back({std::move(stream)});
    }
    // What `process` returns false for leaves the list together with its parser. That happens to
    // the QPACK streams in normal operation too, not just after errors.
    peerStreams_.remove_if([this](PeerStream& peer) { return !process(peer); });
    // After the control stream, since SETTINGS read in this same turn may have just turned
    // datagrams on.
    if (receivesDatagrams_) receiveDatagrams();
    for (RequestStream& entry : streams_) {
        if (!entry.context || !entry.context->done()) continue;
        cancelStream(*entry.stream, ErrCode::H3_REQUEST_CANCELLED);
        // Without this the stream would be cancelled again each turn, and `NextDeadline` would
        // keep returning a deadline that has already passed.
        entry.context.reset();
    }
    clearStreams();
    // Asked last, because the steps above may themselves have closed the connection.
    if (connection_.Error()) {
        peerStreams_.clear();
        recorder_.reset(); // those who still work on a stream have their own share
    }
}

// MARK: the server's streams

bool RawConn::process(PeerStream& peer) {
    std::array<std::uint8_t, 4096> buffer;
    for (;;) {
        auto [count, error] = peer.stream->receive->Read(buffer);
        ByteView data(buffer.data(), count);
        // The type is a varint that may be split between reads, so its bytes are gathered one at a
        // time in `peer.type`, which lasts from turn to turn. A type sent as 0x40 0x00 is
        // incomplete after the first byte. Once there is a parser the loop stops, and the rest of
        // `data` is already frames.
        while (!peer.parser && !data.empty()) {
            peer.type.push_back(data.front());
            data = data.subspan(1);
            auto streamType = quic::quicvarint::Parse(peer.type);
            if (streamType && !handleUnidirectionalStream(peer, streamType->value)) return false;
        }
        // Comes before the look at `error`, as one read can bring both the last bytes and the end
        // of the stream.
        if (peer.parser && !handleControlStream(peer, data)) return false;
        // The control stream has to last as long as the connection, so its end closes everything.
        // A stream that ends before its type is known costs no more than itself.
        if (error && peer.parser) return stop(ErrCode::H3_CLOSED_CRITICAL_STREAM);
        if (error) {
            logger_.Debugf("reading stream type on stream failed stream ID={} error={}", peer.stream->id,
                           error->text());
            return false;
        }
        if (count == 0) return true;
    }
}

bool RawConn::stop(ErrCode code, const std::string& reason) {
    CloseWithError(code, reason);
    return false;
}

bool RawConn::handleUnidirectionalStream(PeerStream& peer, std::uint64_t streamType) {
    // Unknown types are extensions that HTTP/3 lets a peer use, so the stream is refused and the
    // connection goes on.
    if (streamType > type::qpackDecoder) {
        peer.stream->receive->CancelRead(static_cast<quic::StreamErrorCode>(ErrCode::H3_STREAM_CREATION_ERROR));
        return false;
    }
    if (streamType == type::push) return stop(ErrCode::H3_ID_ERROR); // we never allowed one
    // The type is remembered even when its stream is dropped right afterwards, so a second QPACK
    // encoder stream is still recognised as a duplicate.
    if (!seenTypes_.insert(streamType).second) {
        const char* name = streamType == type::control        ? "control"
                           : streamType == type::qpackEncoder ? "QPACK encoder"
                                                              : "QPACK decoder";
        return stop(ErrCode::H3_STREAM_CREATION_ERROR, fmt::format("duplicate {} stream", name));
    }
    // The QPACK streams stay unread: without a dynamic table nothing of interest comes.
    if (streamType == type::control) peer.parser = std::make_unique<FrameParser>(peer.stream->id, recorder_);
    return peer.parser != nullptr;
}

bool RawConn::handleControlStream(PeerStream& peer, ByteView data) {
    for (;;) {
        auto frame = peer.parser->ParseNext(data);
        if (!frame) {
            const platform::Error& error = frame.error();
            const bool endedInside = error.is(quic::ErrEOF) || error.is(quic::ErrUnexpectedEOF);
            return stop(error.as<ReservedFrameType>() ? ErrCode::H3_FRAME_UNEXPECTED
                        : endedInside                 ? ErrCode::H3_CLOSED_CRITICAL_STREAM
                                                      : ErrCode::H3_FRAME_ERROR);
        }
        if (!*frame) return true;
        // Just the first SETTINGS frame is taken here. A second one falls through to
        // H3_FRAME_UNEXPECTED below, and a GOAWAY ahead of the first ends in H3_MISSING_SETTINGS.
        if (const auto* settings = std::get_if<SettingsFrame>(&**frame); settings && !serverSettings_) {
            if (!handleSettings(*settings)) return false;
            continue;
        }
        if (!serverSettings_) return stop(ErrCode::H3_MISSING_SETTINGS);
        const auto* goAway = std::get_if<GoAwayFrame>(&**frame);
        if (!goAway) return stop(ErrCode::H3_FRAME_UNEXPECTED);
        if (!handleGoAway(goAway->StreamID)) return false;
    }
}

bool RawConn::handleSettings(const SettingsFrame& settings) {
    serverSettings_ = settings;
    if (settings.Datagram && enableDatagrams_ && !connection_.PeerTakesDatagrams()) {
        return stop(ErrCode::H3_SETTINGS_ERROR, "missing QUIC Datagram support");
    }
    receivesDatagrams_ = settings.Datagram;
    return true;
}

bool RawConn::handleGoAway(quic::StreamID id) {
    // IDs of streams that a client opens in both directions are multiples of 4. A later GOAWAY may
    // repeat or lower the limit but not raise it: after 12, an 8 is accepted and a 16 closes the
    // connection.
    bool isRequestStream = id % 4 == 0;
    if (!isRequestStream || (maxStreamID_ >= 0 && id > maxStreamID_)) return stop(ErrCode::H3_ID_ERROR);
    maxStreamID_ = id;
    closeWhenDrained();
    return true;
}

// MARK: datagrams

const std::deque<Bytes>* RawConn::Datagrams(quic::StreamID id) {
    RequestStream* entry = find(id);
    return entry ? &entry->datagrams : nullptr;
}

Result<> RawConn::SendDatagram(quic::StreamID id, ByteView payload) {
    // Datagrams name their stream by a quarter of its ID, which loses nothing as request IDs are
    // multiples of 4. Stream 8 becomes a leading byte of 2.
    const auto quarterStreamID = static_cast<std::uint64_t>(id / 4);
    Bytes datagram;
    quic::quicvarint::Append(datagram, quarterStreamID);
    quic::append(datagram, payload);
    recordEvent(recorder_, [&] {
        return trace::DatagramCreated{quarterStreamID, trace::rawInfo(datagram.size(), payload.size())};
    });
    return connection_.SendDatagram(datagram);
}

void RawConn::receiveDatagrams() {
    for (;;) {
        Result<std::optional<Bytes>> datagram = connection_.ReceiveDatagram();
        if (datagram && !*datagram) return;
        Result<> handled = datagram ? handleDatagram(**datagram) : fail(datagram.error());
        if (handled) continue;
        logger_.Debugf("receiving datagrams failed error={}", handled.error().text());
        // Final for this connection: `handleSettings` is the one place that turns it on, and it
        // runs for the first SETTINGS only.
        receivesDatagrams_ = false;
        return;
    }
}

Result<> RawConn::handleDatagram(const Bytes& datagram) {
    constexpr std::uint64_t maxQuarterStreamID = (std::uint64_t{1} << 60) - 1;
    constexpr std::size_t maxQueuedDatagrams = 32;

    auto quarterStreamID = quic::quicvarint::Parse(datagram);
    if (!quarterStreamID) {
        CloseWithError(ErrCode::H3_DATAGRAM_ERROR);
        return fail("could not read quarter stream id", quarterStreamID.error());
    }
    const auto [value, length] = *quarterStreamID;
    recordEvent(recorder_, [&] {
        return trace::DatagramParsed{value, trace::rawInfo(datagram.size(), datagram.size() - length)};
    });
    // Has to precede the multiplication below. The largest value allowed, 2^60 - 1, gives stream
    // 2^62 - 4, which still fits a stream ID.
    if (value > maxQuarterStreamID) {
        CloseWithError(ErrCode::H3_DATAGRAM_ERROR);
        return fail("invalid quarter stream id");
    }
    RequestStream* entry = find(static_cast<quic::StreamID>(value * 4));
    // A datagram without a taker is no error, since it may arrive after its request has ended.
    // Success is returned so that `receiveDatagrams` carries on. With 32 in the queue, the
    // newcomer is lost and the older ones stay.
    if (!entry || entry->stream->receive->HasEnded() || entry->datagrams.size() == maxQueuedDatagrams) return {};
    entry->datagrams.emplace_back(datagram.begin() + static_cast<std::ptrdiff_t>(length), datagram.end());
    return {};
}

} // namespace engine::http3
