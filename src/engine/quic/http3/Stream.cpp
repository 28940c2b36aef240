/*
 * Carries one request's HTTP/3 frames over a QUIC stream whose calls may block. ParseNext takes in
 * frame headers and leaves the payloads of HEADERS and DATA in the stream, so a HEADERS payload
 * has to be fetched with ReadPayload before the next frame is parsed. Read builds on both: it
 * counts a DATA payload down in bytesRemainingInFrame_ across calls, and keeps a trailer section
 * in trailer_ until it has been read whole or refused. What touches the stream's core directly
 * does so under connection_'s lock.
 */
#include "engine/quic/http3/Stream.h"

#include "engine/quic/http3/HeaderFields.h"

#include <array>
#include <fmt/format.h>

namespace engine::http3 {

platform::Error headersTooLarge(std::uint64_t length, std::size_t limit) {
    return platform::Error(fmt::format("http3: HEADERS frame too large: {} bytes (max: {})", length, limit));
}

// Members are initialized in the order the class declares them: stream_ comes from bytes_, and
// parser_ reads stream_ and settings_. Reordering the fields would break this.
Stream::Stream(std::shared_ptr<quic::SharedConnection> connection, std::shared_ptr<RawConn> conn,
               std::unique_ptr<quic::BlockingStream> stream, Settings settings)
    : connection_(std::move(connection)), conn_(std::move(conn)), bytes_(std::move(stream)), stream_(bytes_->Core()),
      settings_(std::move(settings)), parser_(stream_->id, settings_.recorder) {}

Stream::~Stream() {
    connection_->with([&](quic::StreamConnection&) {
        constexpr auto code = static_cast<quic::StreamErrorCode>(ErrCode::H3_REQUEST_CANCELLED);
        if (!stream_->send->HasEnded()) stream_->send->CancelWrite(code);
        stream_->receive->CancelRead(code);
    });
}

void Stream::Cancel(ErrCode code) {
    connection_->with([&](quic::StreamConnection&) { cancelStream(*stream_, code); });
}

void Stream::CloseConnection(ErrCode code, const std::string& reason) {
    connection_->with([&](quic::StreamConnection&) { conn_->CloseWithError(code, reason); });
}

// MARK: sending

Result<> Stream::WriteHeaders(std::span<const Field> fields) {
    auto written = bytes_->Write(headersFrame(fields, StreamID(), settings_.recorder));
    return written.error ? fail(*written.error) : Result<>();
}

namespace {

Bytes dataHeader(std::size_t length, quic::StreamID id, const std::shared_ptr<quic::Recorder>& recorder) {
    Bytes header;
    Append(header, DataFrame{length});
    // The event counts the header too: 3 bytes of header and 8192 of payload are recorded as 8195
    // and 8192.
    recordEvent(recorder, [&] {
        return trace::FrameCreated{id, trace::rawInfo(header.size() + length, length), trace::DataFrame{}};
    });
    return header;
}

} // namespace

StreamProgress Stream::Write(ByteView data) {
    // Header and payload are two writes, but the count returned covers the payload alone: if the
    // header fails, it is 0.
    if (auto header = bytes_->Write(dataHeader(data.size(), StreamID(), settings_.recorder)); header.error)
        return {0, header.error};
    return bytes_->Write(data);
}

Result<> Stream::Finish(ByteView body, std::span<const Field> trailers) {
    constexpr std::size_t maxDataFrame = 8192;
    Bytes frames;
    // A body of 20000 bytes becomes frames of 8192, 8192 and 3616 bytes; an empty one gives no
    // DATA frame.
    while (!body.empty()) {
        ByteView part = body.first(std::min(body.size(), maxDataFrame));
        quic::append(frames, dataHeader(part.size(), StreamID(), settings_.recorder));
        quic::append(frames, part);
        body = body.subspan(part.size());
    }
    if (!trailers.empty()) quic::append(frames, headersFrame(trailers, StreamID(), settings_.recorder));

    Result<> written;
    // Goes to the core rather than through bytes_->Write, which would wait. Write and Close share
    // one hold of the lock, so nothing gets in between them.
    connection_->with([&](quic::StreamConnection&) {
        written = stream_->send->Write(frames);
        (void)stream_->send->Close();
    });
    return written;
}

// MARK: receiving

StreamProgress Stream::receive(std::span<std::uint8_t> buffer) {
    StreamProgress progress = bytes_->Read(buffer);
    // The exchange leaves nullptr behind, so the callback is handed on once, with the first bytes
    // of any kind, frame headers included.
    if (progress.count > 0) notify(std::exchange(settings_.gotFirstResponseByte, nullptr));
    return progress;
}

Result<Frame> Stream::ParseNext() {
    std::array<std::uint8_t, 4096> buffer;
    for (;;) {
        // No byte of a payload that isn't ours.
        auto [count, error] = receive({buffer.data(), std::min(buffer.size(), parser_.Wanted())});
        ByteView data(buffer.data(), count);
        // Bytes and an error can come from the same read, so the parser sees the bytes before the
        // error is looked at.
        Result<std::optional<Frame>> frame = parser_.ParseNext(data);
        if (!frame) {
            if (frame.error().as<ReservedFrameType>()) CloseConnection(ErrCode::H3_FRAME_UNEXPECTED);
            return fail(frame.error());
        }
        if (*frame) {
            // Ends the life of the view that ReadPayload gave for an earlier frame.
            payload_.clear();
            return std::move(**frame);
        }
        if (!error) continue;
        // The stream may end between two frames; an end inside a frame header or a skipped frame
        // is unexpected.
        return fail(error->is(quic::ErrEOF) && !parser_.AtFrameStart() ? quic::ErrUnexpectedEOF : *error);
    }
}

Result<ByteView> Stream::ReadPayload(const HeadersFrame& frame) {
    std::array<std::uint8_t, 4096> buffer;
    // What has arrived stays in payload_, so a repeated call goes on from there. For a length of
    // 5000, at most 4096 bytes are asked for first, then the rest.
    while (payload_.size() < frame.Length) {
        auto [count, error] = receive({buffer.data(), std::min(buffer.size(), frame.Length - payload_.size())});
        quic::append(payload_, {buffer.data(), count});
        // An error that comes along with the last byte is dropped, as the payload is complete.
        if (error && payload_.size() < frame.Length)
            return fail(error->is(quic::ErrEOF) ? quic::ErrUnexpectedEOF : *error);
    }
    return payload_;
}

StreamProgress Stream::Read(std::span<std::uint8_t> buffer) {
    // With trailer_ still set, an earlier call failed while reading its payload; this one resumes
    // it instead of parsing a new frame.
    if (bytesRemainingInFrame_ == 0 && !trailer_) {
        Result<Frame> frame = ParseNext();
        if (!frame) return {0, frame.error()};
        if (const auto* headers = std::get_if<HeadersFrame>(&*frame)) {
            if (std::exchange(parsedTrailer_, true)) {
                qlogParsedHeadersFrame(Recorder(), StreamID(), trace::rawInfo(0, headers->Length), {});
                return {0, platform::Error("additional HEADERS frame received after trailers")};
            }
            trailer_ = *headers;
        } else if (const auto* data = std::get_if<DataFrame>(&*frame)) {
            if (parsedTrailer_) return {0, platform::Error("DATA frame received after trailers")};
            bytesRemainingInFrame_ = data->Length;
        } else {
            CloseConnection(ErrCode::H3_FRAME_UNEXPECTED);
            const bool isSettings = std::holds_alternative<SettingsFrame>(*frame);
            return {0, platform::Error(std::string("peer sent an unexpected frame: ") +
                                       (isSettings ? "SETTINGS" : "GOAWAY"))};
        }
    }
    if (trailer_) {
        Result<> parsed = parseTrailer();
        return {0, parsed ? std::nullopt : std::optional(parsed.error())};
    }

    // Never reads past the frame: with 10 bytes left, a buffer of 4096 is cut to 10. An empty DATA
    // frame gives no bytes and no error, and the next call parses on.
    buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), bytesRemainingInFrame_));
    if (buffer.empty()) return {};
    StreamProgress progress = receive(buffer);
    bytesRemainingInFrame_ -= progress.count;
    if (bytesRemainingInFrame_ > 0 && progress.error && progress.error->is(quic::ErrEOF))
        progress.error = quic::ErrUnexpectedEOF;
    return progress;
}

Result<> Stream::parseTrailer() {
    const std::uint64_t length = trailer_->Length;
    const auto refuse = [&](const platform::Error& error) {
        qlogParsedHeadersFrame(Recorder(), StreamID(), trace::rawInfo(0, length), {});
        trailer_.reset();
        return fail(error);
    };
    // Compared before anything is read, so a section that is too long is never buffered.
    if (length > settings_.maxHeaderBytes) return refuse(headersTooLarge(length, settings_.maxHeaderBytes));
    Result<ByteView> payload = ReadPayload(*trailer_);
    // Unlike refuse, this keeps trailer_, so that Read can try again after a deadline.
    if (!payload) return fail(payload.error());

    std::vector<Field> fields;
    FieldSource source(*payload, Recorder() ? &fields : nullptr);
    Result<Headers> trailers = parseTrailers(source, settings_.maxHeaderBytes);
    if (!trailers) return refuse(trailers.error());
    qlogParsedHeadersFrame(Recorder(), StreamID(), trace::rawInfo(trailer_->headerLen + length, length), fields);
    // The headers are then moved into the object that Trailers() shares, so pointers given out
    // earlier see them too.
    trailer_.reset();
    *trailers_ = std::move(*trailers);
    return {};
}

} // namespace engine::http3
