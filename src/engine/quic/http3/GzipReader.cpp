#include "engine/quic/http3/GzipReader.h"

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
    std::array<std::uint8_t, 16384> input;
};

GzipReader::GzipReader(std::shared_ptr<Body> compressed)
    : compressed_(std::move(compressed)), state_(std::make_unique<State>()) {}
GzipReader::~GzipReader() = default;

StreamProgress GzipReader::Read(std::span<std::uint8_t> buffer) {
    if (error_ || buffer.empty()) return {0, error_};
    z_stream& stream = state_->stream;
    stream.next_out = buffer.data();
    stream.avail_out = static_cast<uInt>(buffer.size());
    for (;;) {
        if (stream.avail_in > 0) state_->atStart = false;
        const int result = inflate(&stream, Z_NO_FLUSH);
        if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR) {
            error_ = platform::Error(std::string("gzip: ") + (stream.msg ? stream.msg : zError(result)));
            return {0, error_};
        }
        if (result == Z_STREAM_END) {
            inflateReset(&stream);
            state_->atStart = true;
        }
        if (const std::size_t count = buffer.size() - stream.avail_out; count > 0) return {count};
        if (stream.avail_in > 0) continue;

        auto [count, error] = compressed_->Read(state_->input);
        stream.next_in = state_->input.data();
        stream.avail_in = static_cast<uInt>(count);
        if (count > 0 || !error) continue;
        return {0, error->is(quic::ErrEOF) && !state_->atStart ? quic::ErrUnexpectedEOF : *error};
    }
}

} // namespace engine::http3
