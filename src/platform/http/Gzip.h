#pragma once

#include "platform/http/Request.h"

#include <memory>

struct z_stream_s;

namespace platform::http {

/// Decompresses a gzip stream (RFC 1952), several members in a row too, as it arrives.
class GzipDecoder {
public:
    GzipDecoder();

    /// Takes from the front of `input` and returns how much of `output` it has filled; nothing means that it needs
    /// more input.
    Result<std::size_t> decode(ByteView& input, std::span<std::uint8_t> output);
    /// May the stream end behind what was taken?
    bool isBetweenMembers() const { return betweenMembers_; }

private:
    std::unique_ptr<z_stream_s, void (*)(z_stream_s*)> stream_;
    bool betweenMembers_ = true;
};

/// Decompresses a whole gzip body. More than `limit` bytes of result fail
/// with `bodyTooLong`.
Result<Bytes> gunzip(ByteView compressed, std::size_t limit);

/// Whether a transport asks for gzip by itself: the request names no encoding and wants the whole body.
bool wantsTransparentGzip(const Request& request);

/// Decompresses the body in place when the server chose gzip, and takes the two fields that no longer hold
/// out of the headers. For requests that `wantsTransparentGzip` was true for.
Result<> undoTransparentGzip(Response& response, std::size_t limit);

} // namespace platform::http
