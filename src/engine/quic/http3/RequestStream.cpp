#include "engine/quic/http3/RequestStream.h"

#include <array>
#include <fmt/format.h>

namespace engine::http3 {

namespace {

constexpr std::size_t maxDataFrame = 8192;
constexpr int maxInformationalResponses = 5;

/// The body in DATA frames, and the trailers behind it.
void appendBody(Bytes& buffer, ByteView body, const Headers& trailers) {
    while (!body.empty()) {
        ByteView part = body.first(std::min(body.size(), maxDataFrame));
        Append(buffer, DataFrame{part.size()});
        quic::append(buffer, part);
        body = body.subspan(part.size());
    }
    if (auto fields = encodeTrailers(trailers); !fields.empty()) quic::append(buffer, headersFrame(fields));
}

} // namespace

// MARK: the request

Result<RequestStream> RequestStream::create(const Request& request, const RequestExtras& extras, Settings settings,
                                            quic::StreamConnection& connection, quic::Recorder* recorder) {
    RequestStream stream(connection, settings);
    stream.recorder_ = recorder;
    stream.isHead_ = request.method == "HEAD";
    stream.maxBodySize_ = request.maxBodySize;
    // With an encoding or a range of its own choice, the caller wants the bytes as they are.
    stream.requestedGzip_ = !settings.DisableCompression && !stream.isHead_ &&
                            request.headers.get("Accept-Encoding").empty() && request.headers.get("Range").empty();

    auto fields = encodeHeaders(request, extras, stream.requestedGzip_);
    if (!fields) return fail(fields.error());
    stream.request_ = headersFrame(*fields);
    if (request.body) appendBody(stream.request_, *request.body, extras.Trailers);
    return stream;
}

void RequestStream::Send(quic::StreamPointer stream) {
    stream_ = std::move(stream);
    FrameObserver(recorder_, stream_->id, FrameObserver::Direction::Sent).observe(request_);
    received_.emplace(recorder_, stream_->id, FrameObserver::Direction::Received);
    // A failure shows on the receiving side too, and a server may well answer without having read everything.
    (void)stream_->send->Write(std::exchange(request_, {}));
    (void)stream_->send->Close();
}

void RequestStream::Cancel(ErrCode code) {
    if (stream_) cancelStream(*stream_, code);
}

void cancelStream(quic::Stream& stream, ErrCode code) {
    stream.send->CancelWrite(static_cast<quic::StreamErrorCode>(code));
    stream.receive->CancelRead(static_cast<quic::StreamErrorCode>(code));
}

// MARK: the response

void RequestStream::Process() {
    std::array<std::uint8_t, 16384> buffer;
    while (stream_ && !Outcome) {
        auto [count, error] = stream_->receive->Read(buffer);
        received_->observe({buffer.data(), count});
        consume({buffer.data(), count});
        if (Outcome) return;
        if (error) return endOfStream(*error);
        if (count == 0) return;
    }
}

void RequestStream::consume(ByteView data) {
    while (!Outcome) {
        if (stage_ == Stage::FrameStart) {
            auto frame = parser_.ParseNext(data);
            if (!frame) return invalidFrame(frame.error());
            if (!*frame) return;
            beginFrame(**frame);
            continue;
        }
        ByteView part = data.first(std::min<std::uint64_t>(data.size(), payloadLeft_));
        data = data.subspan(part.size());
        payloadLeft_ -= part.size();
        if (stage_ == Stage::Data) {
            takeBody(part);
        } else {
            quic::append(payload_, part);
        }
        if (payloadLeft_ > 0) return;
        Stage complete = std::exchange(stage_, Stage::FrameStart);
        if (complete == Stage::Headers) takeHeaders();
        if (complete == Stage::Trailers) takeTrailers();
    }
}

void RequestStream::beginFrame(const Frame& frame) {
    const auto* headers = std::get_if<HeadersFrame>(&frame);
    const auto* data = std::get_if<DataFrame>(&frame);
    if (headers && headers->Length > settings_.MaxResponseHeaderBytes) {
        platform::Error error(fmt::format("http3: HEADERS frame too large: {} bytes (max: {})", headers->Length,
                                          settings_.MaxResponseHeaderBytes));
        return hasResponse_ ? failBody(error) : failResponse(ErrCode::H3_FRAME_ERROR, error);
    }

    if (!hasResponse_) {
        if (headers) return beginPayload(Stage::Headers, headers->Length);
        const std::string reason = "expected first frame to be a HEADERS frame";
        connection_.CloseWithError(static_cast<quic::ApplicationErrorCode>(ErrCode::H3_FRAME_UNEXPECTED), reason);
        Outcome = fail("http3: " + reason);
    } else if (headers) {
        if (hasTrailers_) return failBody(platform::Error("additional HEADERS frame received after trailers"));
        hasTrailers_ = true;
        beginPayload(Stage::Trailers, headers->Length);
    } else if (data) {
        if (hasTrailers_) return failBody(platform::Error("DATA frame received after trailers"));
        if (bodyLeft_ && data->Length > *bodyLeft_) {
            Cancel(ErrCode::H3_MESSAGE_ERROR);
            return failBody(platform::Error("peer sent too much data"));
        }
        if (bodyLeft_) *bodyLeft_ -= data->Length;
        beginPayload(Stage::Data, data->Length);
    } else {
        connection_.CloseWithError(static_cast<quic::ApplicationErrorCode>(ErrCode::H3_FRAME_UNEXPECTED), "");
        bool isSettings = std::holds_alternative<SettingsFrame>(frame);
        failBody(platform::Error(fmt::format("peer sent an unexpected frame: {}", isSettings ? "SETTINGS" : "GOAWAY")));
    }
}

void RequestStream::beginPayload(Stage stage, std::uint64_t length) {
    stage_ = stage;
    payloadLeft_ = length;
    payload_.clear();
}

void RequestStream::takeHeaders() {
    FieldSource source(payload_);
    Result<std::int64_t> length = updateResponseFromHeaders(response_, source, settings_.MaxResponseHeaderBytes);
    if (!length) {
        ErrCode code =
            length.error().as<QpackError>() ? ErrCode::QPACK_DECOMPRESSION_FAILED : ErrCode::H3_MESSAGE_ERROR;
        return failResponse(code, platform::wrap("http3: invalid response", length.error()));
    }
    if (response_.status >= 100 && response_.status < 200 && response_.status != 101) {
        if (++informationalResponses_ <= maxInformationalResponses) return;
        return failResponse(ErrCode::H3_EXCESSIVE_LOAD, platform::Error("http3: too many 1xx informational responses"));
    }

    hasResponse_ = true;
    response_.tls = connection_.TLS();
    if (*length >= 0) bodyLeft_ = static_cast<std::uint64_t>(*length);
    if (requestedGzip_ && response_.headers.get("Content-Encoding") == "gzip") {
        response_.headers.remove("Content-Encoding");
        response_.headers.remove("Content-Length");
        gzip_ = std::make_unique<GzipReader>();
    }
}

void RequestStream::takeBody(ByteView part) {
    Result<> taken;
    if (gzip_) {
        taken = gzip_->Write(part, response_.body, maxBodySize_);
    } else if (part.size() > maxBodySize_ - response_.body.size()) {
        taken = fail(platform::http::bodyTooLong(maxBodySize_));
    } else {
        quic::append(response_.body, part);
    }
    if (!taken) failBody(taken.error());
}

void RequestStream::takeTrailers() {
    FieldSource source(payload_);
    Result<Headers> trailers = parseTrailers(source, settings_.MaxResponseHeaderBytes);
    if (!trailers) return failBody(trailers.error());
    response_.trailers = std::move(*trailers);
}

void RequestStream::endOfStream(const platform::Error& error) {
    bool clean = error.is(quic::ErrEOF);
    bool betweenFrames = stage_ == Stage::FrameStart && parser_.AtFrameStart();
    if (hasResponse_) {
        if (clean && betweenFrames) return finish();
        return failBody(clean ? quic::ErrUnexpectedEOF : error);
    }
    if (stage_ == Stage::Headers) {
        const platform::Error& cause = clean ? quic::ErrUnexpectedEOF : error;
        return failResponse(ErrCode::H3_INCOMPLETE_REQUEST,
                            platform::wrap("http3: failed to read response headers", cause));
    }
    invalidFrame(error);
}

void RequestStream::finish() {
    bool hasNoBody = isHead_ || response_.status == 204 || response_.status == 304;
    if (bodyLeft_.value_or(0) > 0 && !hasNoBody) return failBody(quic::ErrUnexpectedEOF);
    if (gzip_) {
        if (Result<> whole = gzip_->Finish(); !whole) return failBody(whole.error());
    }
    Outcome = std::move(response_);
}

// MARK: failures

void RequestStream::invalidFrame(const platform::Error& error) {
    if (error.as<ReservedFrameType>()) {
        connection_.CloseWithError(static_cast<quic::ApplicationErrorCode>(ErrCode::H3_FRAME_UNEXPECTED), "");
    }
    if (hasResponse_) return failBody(error);
    failResponse(ErrCode::H3_FRAME_ERROR, platform::wrap("http3: parsing frame failed", error));
}

void RequestStream::failResponse(ErrCode code, const platform::Error& error) {
    Cancel(code);
    Outcome = fail(maybeReplaceError(error));
}

void RequestStream::failBody(const platform::Error& error) {
    stream_->receive->CancelRead(static_cast<quic::StreamErrorCode>(ErrCode::H3_REQUEST_CANCELLED));
    Outcome = fail(platform::http::bodyFailure(maybeReplaceError(error)));
}

} // namespace engine::http3
