#include "platform/http/Gzip.h"

#include <array>
#include <memory>
#include <zlib.h>

namespace platform::http {

Result<Bytes> gunzip(ByteView compressed, std::size_t limit) {
    constexpr int onlyGzip = 16 + MAX_WBITS;
    z_stream stream{};
    if (inflateInit2(&stream, onlyGzip) != Z_OK) return fail("gzip: out of memory");
    std::unique_ptr<z_stream, int (*)(z_stream*)> ended(&stream, inflateEnd);
    stream.next_in = const_cast<Bytef*>(compressed.data());
    stream.avail_in = static_cast<uInt>(compressed.size());

    Bytes plain;
    std::array<std::uint8_t, 16384> chunk;
    for (;;) {
        stream.next_out = chunk.data();
        stream.avail_out = chunk.size();
        int result = inflate(&stream, Z_NO_FLUSH);
        plain.insert(plain.end(), chunk.data(), stream.next_out);
        if (plain.size() > limit) return fail(bodyTooLong(limit));
        if (result == Z_STREAM_END) {
            if (stream.avail_in == 0) return plain;
            result = inflateReset(&stream);
        }
        if (result == Z_BUF_ERROR) return fail("gzip: unexpected end of data");
        if (result != Z_OK) return fail(std::string("gzip: ") + (stream.msg ? stream.msg : "invalid data"));
    }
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
