#include "engine/quic/http3/ClientConn.h"

#include <algorithm>
#include <array>

namespace engine::http3 {

namespace {

namespace type {
constexpr std::uint64_t control = 0x00, push = 0x01, qpackEncoder = 0x02, qpackDecoder = 0x03;
}

platform::Error unusable(const platform::Error& cause) {
    return platform::Error::with(ConnUnusable{}, "http3: conn unusable: " + cause.text(), {cause});
}
const platform::Error shuttingDown{"connection in graceful shutdown"};

std::shared_ptr<quic::Recorder> newRecorder(const quic::StreamConnection& connection) {
    quic::Trace* trace = connection.EventTrace();
    return trace && trace->SupportsSchemas(traceSchema) ? trace->AddProducer() : nullptr;
}

} // namespace

ClientConn::ClientConn(quic::StreamConnection& connection, Settings settings)
    : connection_(connection), requestSettings_(settings.Requests), enableDatagrams_(settings.EnableDatagrams),
      logger_(settings.Logger), recorder_(newRecorder(connection)) {
    openControlStream(settings);
}

void ClientConn::close(ErrCode code, const std::string& reason) {
    connection_.CloseWithError(static_cast<quic::ApplicationErrorCode>(code), reason);
}

void ClientConn::openControlStream(const Settings& settings) {
    Bytes data;
    quic::quicvarint::Append(data, type::control);
    const SettingsFrame frame{.MaxFieldSectionSize = static_cast<std::int64_t>(requestSettings_.MaxResponseHeaderBytes),
                              .Datagram = settings.EnableDatagrams,
                              .Other = settings.AdditionalSettings};
    Append(data, frame);
    Result<quic::StreamPointer> stream = connection_.Streams().OpenStream(quic::StreamType::Uni);
    Result<> written = stream ? (*stream)->send->Write(data) : fail(stream.error());
    if (written && recorder_) {
        recorder_->RecordEvent(
            trace::FrameCreated{(*stream)->id, {.Length = static_cast<quic::ByteCount>(data.size())}, frame});
    }
    if (written) return; // the stream stays open as long as the connection
    logger_.Debugf("setting up connection failed error={}", written.error().text());
    close(ErrCode::H3_INTERNAL_ERROR);
}

// MARK: requests

Result<ClientConn::ExchangePointer> ClientConn::Begin(const Request& request, const RequestExtras& extras) {
    if (request.method != "GET_0RTT" && request.method != "HEAD_0RTT") return begin(request, extras, false);
    Request renamed = request;
    renamed.method.resize(renamed.method.size() - std::string_view("_0RTT").size());
    return begin(renamed, extras, true);
}

Result<ClientConn::ExchangePointer> ClientConn::begin(const Request& request, const RequestExtras& extras, bool early) {
    Result<RequestStream> stream =
        RequestStream::create(request, extras, requestSettings_, connection_, recorder_.get());
    if (!stream) return fail(stream.error());
    ExchangePointer exchange(new Exchange(std::move(*stream), early, isExtendedConnect(request, extras)));
    exchanges_.push_back(exchange);
    advance(exchange);
    return exchange;
}

void ClientConn::advance(const ExchangePointer& exchange) {
    if (exchange->stage_ == Exchange::Stage::Waiting) open(exchange);
    if (exchange->stage_ == Exchange::Stage::Opening && exchange->opened_) send(*exchange);
    if (exchange->stage_ == Exchange::Stage::Sent) exchange->request_.Process();
}

void ClientConn::open(const ExchangePointer& exchange) {
    if (auto error = connection_.Error()) return exchange->fail(exchange->extendedConnect_ ? *error : unusable(*error));
    if (!exchange->early_ && !connection_.HandshakeComplete()) return;
    if (exchange->extendedConnect_) {
        if (!serverSettings_) return;
        if (!serverSettings_->ExtendedConnect) {
            return exchange->fail(platform::Error("http3: server didn't enable Extended CONNECT"));
        }
    }
    quic::StreamID next = lastStreamID_ < 0 ? 0 : lastStreamID_ + 4;
    if (maxStreamID_ >= 0 && next >= maxStreamID_) return exchange->fail(unusable(shuttingDown));

    exchange->stage_ = Exchange::Stage::Opening;
    // Only noted here: the connection may be in the middle of its own work when the stream comes.
    exchange->ticket_ =
        connection_.Streams().OpenStreamSync([waiting = std::weak_ptr(exchange)](Result<quic::StreamPointer> stream) {
            if (auto exchange = waiting.lock()) exchange->opened_ = std::move(stream);
        });
}

void ClientConn::send(Exchange& exchange) {
    exchange.stage_ = Exchange::Stage::Sent;
    Result<quic::StreamPointer> stream = *std::exchange(exchange.opened_, std::nullopt);
    if (!stream) return exchange.fail(unusable(stream.error()));
    quic::StreamID id = (*stream)->id;
    lastStreamID_ = std::max(lastStreamID_, id);
    if (maxStreamID_ >= 0 && id >= maxStreamID_) { // the GOAWAY came while the stream was being opened
        cancelStream(**stream, ErrCode::H3_REQUEST_CANCELLED);
        return exchange.fail(unusable(shuttingDown));
    }
    exchange.request_.Send(std::move(*stream));
}

void ClientConn::Cancel(const ExchangePointer& exchange) {
    if (exchange->Outcome()) return;
    if (exchange->stage_ == Exchange::Stage::Opening) connection_.Streams().CancelOpen(exchange->ticket_);
    exchange->request_.Cancel(ErrCode::H3_REQUEST_CANCELLED);
    exchange->fail(asError(Error{.ErrorCode = ErrCode::H3_REQUEST_CANCELLED}));
    forgetFinished();
}

void ClientConn::forgetFinished() {
    auto finished =
        exchanges_.remove_if([](const ExchangePointer& exchange) { return exchange->Outcome().has_value(); });
    if (finished > 0) closeWhenDrained();
}

/// After a GOAWAY, the last response ends the connection. Requests without a stream go to another one.
void ClientConn::closeWhenDrained() {
    bool isActive = std::any_of(exchanges_.begin(), exchanges_.end(),
                                [](auto& exchange) { return exchange->stage_ == Exchange::Stage::Sent; });
    if (maxStreamID_ >= 0 && !isActive) close(ErrCode::H3_NO_ERROR);
}

void ClientConn::Process() {
    while (quic::StreamPointer stream = connection_.Streams().AcceptStream(quic::StreamType::Uni)) {
        peerStreams_.push_back({.stream = std::move(stream)});
    }
    peerStreams_.remove_if([this](PeerStream& peer) { return !process(peer); });
    if (receivesDatagrams_) receiveDatagrams();
    for (const ExchangePointer& exchange : exchanges_) advance(exchange);
    forgetFinished();
    if (connection_.Error() && recorder_ && !std::exchange(recorderClosed_, true)) recorder_->Close();
}

// MARK: the server's streams

bool ClientConn::process(PeerStream& peer) {
    std::array<std::uint8_t, 4096> buffer;
    for (;;) {
        auto [count, error] = peer.stream->receive->Read(buffer);
        ByteView data(buffer.data(), count);
        while (!peer.isControl && !data.empty()) {
            peer.type.push_back(data.front());
            data = data.subspan(1);
            auto streamType = quic::quicvarint::Parse(peer.type);
            if (streamType && !handleUnidirectionalStream(peer, streamType->value)) return false;
        }
        if (peer.received) peer.received->observe(data);
        if (peer.isControl && !handleControlStream(peer, data)) return false;
        if (error && peer.isControl) return stop(ErrCode::H3_CLOSED_CRITICAL_STREAM);
        if (error) {
            logger_.Debugf("reading stream type on stream failed stream ID={} error={}", peer.stream->id,
                           error->text());
            return false;
        }
        if (count == 0) return true;
    }
}

bool ClientConn::stop(ErrCode code, const std::string& reason) {
    close(code, reason);
    return false;
}

bool ClientConn::handleUnidirectionalStream(PeerStream& peer, std::uint64_t streamType) {
    if (streamType > type::qpackDecoder) {
        peer.stream->receive->CancelRead(static_cast<quic::StreamErrorCode>(ErrCode::H3_STREAM_CREATION_ERROR));
        return false;
    }
    if (streamType == type::push) return stop(ErrCode::H3_ID_ERROR); // we never allowed one
    if (!seenTypes_.insert(streamType).second) {
        const char* name = streamType == type::control        ? "control"
                           : streamType == type::qpackEncoder ? "QPACK encoder"
                                                              : "QPACK decoder";
        return stop(ErrCode::H3_STREAM_CREATION_ERROR, fmt::format("duplicate {} stream", name));
    }
    // The QPACK streams stay unread: without a dynamic table nothing of interest comes.
    peer.isControl = streamType == type::control;
    if (peer.isControl) {
        peer.received.emplace(recorder_.get(), peer.stream->id, FrameObserver::Direction::Received);
    }
    return peer.isControl;
}

bool ClientConn::handleControlStream(PeerStream& peer, ByteView data) {
    for (;;) {
        auto frame = peer.parser.ParseNext(data);
        if (!frame) {
            bool reserved = frame.error().as<ReservedFrameType>() != nullptr;
            return stop(reserved ? ErrCode::H3_FRAME_UNEXPECTED : ErrCode::H3_FRAME_ERROR);
        }
        if (!*frame) return true;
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

bool ClientConn::handleSettings(const SettingsFrame& settings) {
    serverSettings_ = settings;
    if (settings.Datagram && enableDatagrams_ && !connection_.PeerTakesDatagrams()) {
        return stop(ErrCode::H3_SETTINGS_ERROR, "missing QUIC Datagram support");
    }
    receivesDatagrams_ = settings.Datagram;
    return true;
}

bool ClientConn::handleGoAway(quic::StreamID id) {
    bool isRequestStream = id % 4 == 0;
    if (!isRequestStream || (maxStreamID_ >= 0 && id > maxStreamID_)) return stop(ErrCode::H3_ID_ERROR);
    maxStreamID_ = id;
    closeWhenDrained();
    return true;
}

// MARK: datagrams

namespace {
trace::RawInfo rawInfo(std::size_t length, std::size_t payloadLength) {
    return {static_cast<quic::ByteCount>(length), static_cast<quic::ByteCount>(payloadLength)};
}
} // namespace

Result<> ClientConn::SendDatagram(const Exchange& exchange, ByteView payload) {
    if (exchange.request_.StreamID() < 0) return fail("datagram before its request");
    Bytes datagram;
    quic::quicvarint::Append(datagram, static_cast<std::uint64_t>(exchange.request_.StreamID() / 4));
    quic::append(datagram, payload);
    if (recorder_) {
        recorder_->RecordEvent(trace::DatagramCreated{static_cast<std::uint64_t>(exchange.request_.StreamID() / 4),
                                                      rawInfo(datagram.size(), payload.size())});
    }
    return connection_.SendDatagram(datagram);
}

void ClientConn::receiveDatagrams() {
    for (;;) {
        Result<std::optional<Bytes>> datagram = connection_.ReceiveDatagram();
        if (datagram && !*datagram) return;
        Result<> handled = datagram ? handleDatagram(**datagram) : fail(datagram.error());
        if (handled) continue;
        logger_.Debugf("receiving datagrams failed error={}", handled.error().text());
        receivesDatagrams_ = false;
        return;
    }
}

Result<> ClientConn::handleDatagram(const Bytes& datagram) {
    constexpr std::uint64_t maxQuarterStreamID = (std::uint64_t{1} << 60) - 1;
    constexpr std::size_t maxQueuedDatagrams = 32;

    auto quarterStreamID = quic::quicvarint::Parse(datagram);
    if (quarterStreamID && recorder_) {
        recorder_->RecordEvent(trace::DatagramParsed{
            quarterStreamID->value, rawInfo(datagram.size(), datagram.size() - quarterStreamID->length)});
    }
    if (!quarterStreamID || quarterStreamID->value > maxQuarterStreamID) {
        close(ErrCode::H3_DATAGRAM_ERROR);
        if (quarterStreamID) return fail("invalid quarter stream id");
        return fail("could not read quarter stream id", quarterStreamID.error());
    }
    for (const ExchangePointer& exchange : exchanges_) {
        if (exchange->request_.StreamID() != static_cast<quic::StreamID>(quarterStreamID->value * 4)) continue;
        auto payload = datagram.begin() + static_cast<std::ptrdiff_t>(quarterStreamID->length);
        if (exchange->datagrams_.size() < maxQueuedDatagrams)
            exchange->datagrams_.emplace_back(payload, datagram.end());
    }
    return {}; // those of requests that are over are dropped
}

} // namespace engine::http3
