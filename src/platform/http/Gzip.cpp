/*
 * Decompresses gzip data with zlib, in pieces or whole. The decoder keeps zlib's state and one
 * flag between calls, and `gunzip` calls it with a fixed buffer until nothing more comes.
 * `undoTransparentGzip` does this to a response in place.
 */
#include "platform/http/Gzip.h"

#include <array>
#include <new>
#include <zlib.h>

namespace platform::http {

GzipDecoder::GzipDecoder()
    : stream_(new z_stream{}, [](z_stream* stream) {
          inflateEnd(stream);
          delete stream;
      }) {
    // The added 16 makes zlib accept a gzip header and nothing else.
    constexpr int onlyGzip = 16 + MAX_WBITS;
    if (inflateInit2(stream_.get(), onlyGzip) != Z_OK) throw std::bad_alloc();
}

Result<std::size_t> GzipDecoder::decode(ByteView& input, std::span<std::uint8_t> output) {
    z_stream& stream = *stream_;
    stream.next_in = const_cast<Bytef*>(input.data());
    stream.avail_in = static_cast<uInt>(input.size());
    stream.next_out = output.data();
    stream.avail_out = static_cast<uInt>(output.size());
    int result = Z_OK;
    while (result == Z_OK && stream.avail_out > 0) {
        // Input after a finished member begins another, so a stream cut there counts as
        // incomplete.
        if (stream.avail_in > 0) betweenMembers_ = false;
        result = inflate(&stream, Z_NO_FLUSH);
        if (result != Z_STREAM_END) continue;
        betweenMembers_ = true;
        // Leaves the input position alone, so the next member follows on in the same output.
        result = inflateReset(&stream);
    }
    input = input.last(stream.avail_in);
    const std::size_t count = output.size() - stream.avail_out;
    // An error behind good data comes again with the next call.
    if (result == Z_OK || result == Z_BUF_ERROR || count > 0) return count;
    return fail(std::string("gzip: ") + (stream.msg ? stream.msg : zError(result)));
}

Result<Bytes> gunzip(ByteView compressed, std::size_t limit) {
    GzipDecoder decoder;
    Bytes plain;
    std::array<std::uint8_t, 16384> chunk;
    for (;;) {
        const Result<std::size_t> count = decoder.decode(compressed, chunk);
        if (!count) return fail(count.error());
        if (*count == 0) break;
        // `plain` never exceeds the limit, so the subtraction cannot wrap: with limit 100 and 90
        // bytes held, 11 more fail.
        if (*count > limit - plain.size()) return fail(bodyTooLong(limit));
        plain.insert(plain.end(), chunk.begin(), chunk.begin() + static_cast<std::ptrdiff_t>(*count));
    }
    // A truncated body also ends in a count of 0; only the flag tells. Empty input passes and
    // gives an empty result.
    if (!decoder.isBetweenMembers()) return fail("gzip: unexpected end of data");
    return plain;
}

bool wantsTransparentGzip(const Request& request) {
    return request.method != "HEAD" && request.headers.get("Accept-Encoding").empty() &&
           request.headers.get("Range").empty();
}

Result<> undoTransparentGzip(Response& response, std::size_t limit) {
    if (response.headers.get("Content-Encoding") != "gzip") return {};
    response.headers.remove("Content-Encoding");
    response.headers.remove("Content-Length");
    if (response.body.empty()) return {}; // 204 and its like
    Result<Bytes> plain = gunzip(response.body, limit);
    if (!plain) return fail(plain.error());
    response.body = std::move(*plain);
    return {};
}

} // namespace platform::http
