/*
 * Takes one request through its stream and turns what comes back into responses.
 * `sendRequestHeader` must come first, since it notes the method and whether gzip was asked for,
 * and `ReadResponse` needs both to judge the body. `ReadResponse` may be called again after an
 * interim response; each success replaces `responseBody_`, from which `Read` draws. Most failures
 * while reading give up this stream alone, through `refuse`.
 */
#include "engine/quic/http3/RequestStream.h"

#include "engine/quic/http3/GzipReader.h"
#include "engine/quic/http3/HeaderFields.h"

namespace engine::http3 {

// MARK: the request

Result<> RequestStream::sendRequestHeader(const Request& request, const RequestExtras& extras) {
    // The flag is set before anything can fail, so a request that couldn't be encoded can't be
    // tried again on the same object.
    if (std::exchange(sentRequest_, true))
        return fail("http3: invalid duplicate use of RequestStream.SendRequestHeader");
    method_ = request.method;
    // With an encoding or a range of its own choice, the caller wants the bytes as they are.
    requestedGzip_ = !settings_.DisableCompression && platform::http::wantsTransparentGzip(request);

    Result<std::vector<Field>> fields = encodeHeaders(request, extras, requestedGzip_);
    if (!fields) return fail(fields.error());
    for (const auto& [name, value] : *fields) notify(extras.Trace.wroteHeaderField, name, std::vector{value});
    Result<> written = str_->WriteHeaders(*fields);
    if (written) notify(extras.Trace.wroteHeaders);
    return written;
}

StreamProgress RequestStream::Write(ByteView data) {
    if (!sentRequest_)
        return {0, platform::Error("http3: invalid use of RequestStream.Write before SendRequestHeader")};
    return str_->Write(data);
}

Result<> RequestStream::sendRequestTrailer(const Headers& trailers) {
    const std::vector<Field> fields = encodeTrailers(trailers);
    return fields.empty() ? Result<>() : str_->WriteHeaders(fields);
}

Result<> RequestStream::Finish(ByteView body, const Headers& trailers) {
    return str_->Finish(body, encodeTrailers(trailers));
}

// MARK: the response

std::unexpected<platform::Error> RequestStream::refuse(ErrCode code, const platform::Error& error) {
    str_->Cancel(code);
    return fail(error);
}

Result<StreamedResponse> RequestStream::ReadResponse() {
    if (!sentRequest_) return fail("http3: invalid use of RequestStream.ReadResponse before SendRequestHeader");
    Result<Frame> frame = str_->ParseNext();
    if (!frame) return refuse(ErrCode::H3_FRAME_ERROR, platform::wrap("http3: parsing frame failed", frame.error()));
    const auto* headers = std::get_if<HeadersFrame>(&*frame);
    if (!headers) {
        const std::string reason = "expected first frame to be a HEADERS frame";
        // A wrong frame type breaks the protocol for the connection, so this closes all of it,
        // whereas `refuse` cancels one stream.
        str_->CloseConnection(ErrCode::H3_FRAME_UNEXPECTED, reason);
        return fail("http3: " + reason);
    }

    const auto record = [&](std::uint64_t length, std::span<const Field> fields) {
        qlogParsedHeadersFrame(str_->Recorder(), StreamID(), trace::rawInfo(length, headers->Length), fields);
    };
    // The announced length is checked before the payload is read, so an oversized section is
    // turned down without taking in its bytes.
    if (headers->Length > settings_.MaxResponseHeaderBytes) {
        record(0, {});
        return refuse(ErrCode::H3_FRAME_ERROR, headersTooLarge(headers->Length, settings_.MaxResponseHeaderBytes));
    }
    Result<ByteView> payload = str_->ReadPayload(*headers);
    if (!payload) {
        record(0, {});
        return refuse(ErrCode::H3_INCOMPLETE_REQUEST,
                      platform::wrap("http3: failed to read response headers", payload.error()));
    }

    StreamedResponse response;
    std::vector<Field> fields;
    FieldSource source(*payload, str_->Recorder() ? &fields : nullptr);
    Result<> valid = updateResponseFromHeaders(response, source, settings_.MaxResponseHeaderBytes);
    // Recorded before the result is acted on, so that the trace also shows a section that is then
    // refused.
    record(headers->headerLen + headers->Length, fields);
    if (!valid) {
        const bool isQpack = valid.error().as<QpackError>();
        return refuse(isQpack ? ErrCode::QPACK_DECOMPRESSION_FAILED : ErrCode::H3_MESSAGE_ERROR,
                      platform::wrap("http3: invalid response", valid.error()));
    }

    const int status = response.head.status;
    // Such a response may declare a length and send nothing. A HEAD answered with a Content-Length
    // of 500 and no bytes must end normally, not as a body cut short.
    ResponseBody::Length length{.mayBeMissing = method_ == "HEAD" || status == 204 || status == 304};
    if (response.contentLength >= 0) length.declared = static_cast<std::uint64_t>(response.contentLength);
    responseBody_ = std::make_shared<ResponseBody>(str_, length, watcher_);

    const bool hasNoBody =
        (status >= 100 && status < 200) || status == 204 || (method_ == "CONNECT" && status >= 200 && status < 300);
    // A negative `contentLength` means that none was declared. Where the status or method rules
    // out a body, it becomes a definite 0.
    if (hasNoBody && !length.declared) response.contentLength = 0;
    // Applies just when we added the request for gzip ourselves. The declared length counts
    // compressed bytes, so it's withdrawn from the caller, but the inner `ResponseBody` goes on
    // checking it because `GzipReader` wraps around it.
    if (requestedGzip_ && response.head.headers.get("Content-Encoding") == "gzip") {
        response.head.headers.remove("Content-Encoding");
        response.head.headers.remove("Content-Length");
        response.contentLength = -1;
        response.uncompressed = true;
        responseBody_ = std::make_shared<GzipReader>(responseBody_);
    }
    response.body = responseBody_;
    response.trailers = str_->Trailers();
    return response;
}

StreamProgress RequestStream::Read(std::span<std::uint8_t> buffer) {
    if (!responseBody_) return {0, platform::Error("http3: invalid use of RequestStream.Read before ReadResponse")};
    return responseBody_->Read(buffer);
}

} // namespace engine::http3
