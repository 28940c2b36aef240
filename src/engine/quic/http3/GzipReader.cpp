#include "engine/quic/http3/GzipReader.h"

#include "platform/http/Request.h"

#include <array>
#include <new>
#include <zlib.h>

namespace engine::http3 {

struct GzipReader::State {
    State() {
        constexpr int gzipOnly = 16;
        if (inflateInit2(&stream, gzipOnly + MAX_WBITS) != Z_OK) throw std::bad_alloc();
    }
    ~State() { inflateEnd(&stream); }

    z_stream stream{};
    bool atStart = true; // of a member: a stream is one or more of them
};

GzipReader::GzipReader() : state_(std::make_unique<State>()) {}
GzipReader::~GzipReader() = default;

Result<> GzipReader::Write(platform::ByteView compressed, platform::Bytes& output, std::size_t maxSize) {
    z_stream& stream = state_->stream;
    stream.next_in = const_cast<Bytef*>(compressed.data());
    stream.avail_in = static_cast<uInt>(compressed.size());
    std::array<Bytef, 16384> buffer;
    do {
        stream.next_out = buffer.data();
        stream.avail_out = buffer.size();
        if (stream.avail_in > 0) state_->atStart = false;
        int result = inflate(&stream, Z_NO_FLUSH);
        if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) {
            return fail(std::string("gzip: ") + (stream.msg ? stream.msg : zError(result)));
        }
        std::size_t count = buffer.size() - stream.avail_out;
        if (count > maxSize - std::min(maxSize, output.size())) return fail(platform::http::bodyTooLong(maxSize));
        output.insert(output.end(), buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(count));
        if (result == Z_STREAM_END) {
            inflateReset(&stream);
            state_->atStart = true;
        }
    } while (stream.avail_in > 0 || stream.avail_out == 0);
    return {};
}

Result<> GzipReader::Finish() const {
    if (!state_->atStart) return fail(quic::ErrUnexpectedEOF);
    return {};
}

} // namespace engine::http3
