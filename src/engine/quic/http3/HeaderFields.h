#pragma once
// From an HTTP request to its header section, and from a received section to a response or its trailers, with
// the checks of RFC 9114, sections 4.2 and 4.3.

#include "engine/quic/http3/Message.h"
#include "engine/quic/http3/Qpack.h"

namespace engine::http3 {

/// Of the request's body; 0 without one, and when it isn't declared.
std::int64_t contentLength(const Request& request, const RequestExtras& extras);
bool isExtendedConnect(const Request& request, const RequestExtras& extras);

/// The request's header section in the order it is sent. With `requestGzip` the client itself asks for
/// compression.
Result<std::vector<Field>> encodeHeaders(const Request& request, const RequestExtras& extras, bool requestGzip);
/// The trailer section; empty when there is nothing to send.
std::vector<Field> encodeTrailers(const Headers& trailers);

/// A HEADERS frame with the section inside, as the recorder hears.
Bytes headersFrame(std::span<const Field> fields, quic::StreamID streamID = -1,
                   const std::shared_ptr<quic::Recorder>& recorder = nullptr);

struct Header {
    std::string Path, Method, Authority, Scheme, Status, Protocol; // the pseudo-headers; "" when absent
    std::int64_t ContentLength = -1;                               // -1: not declared
    http3::Headers Headers;
};

/// A section larger than `sizeLimit`, counted as name, value and 32 bytes a field, is refused; here and below.
Result<Header> parseHeaders(FieldSource& source, bool isRequest, std::size_t sizeLimit);

/// Fills in all but TLS and the body.
Result<> updateResponseFromHeaders(StreamedResponse& response, FieldSource& source, std::size_t sizeLimit);

/// Takes the announcement out of the headers and returns the names in it.
std::vector<std::string> extractAnnouncedTrailers(Headers& headers);

Result<Headers> parseTrailers(FieldSource& source, std::size_t sizeLimit);

/// The host in its ASCII form (RFC 5891), port and brackets kept.
Result<std::string> toASCII(const std::string& host);

} // namespace engine::http3
