#include "engine/quic/http3/Qpack.h"

#include <new>
#include <nghttp3/nghttp3.h>

namespace engine::http3 {

namespace {

/// The library's only failure where the input is our own.
void allocated(int result) {
    if (result != 0) throw std::bad_alloc();
}

struct Buffer : nghttp3_buf {
    Buffer() { nghttp3_buf_init(this); }
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() { nghttp3_buf_free(this, nghttp3_mem_default()); }
    ByteView bytes() const { return {pos, last}; }
};

std::string takeText(nghttp3_rcbuf* buffer) {
    nghttp3_vec bytes = nghttp3_rcbuf_get_buf(buffer);
    std::string text(reinterpret_cast<const char*>(bytes.base), bytes.len);
    nghttp3_rcbuf_decref(buffer);
    return text;
}

platform::Error qpackError(int code) {
    return platform::Error::with(QpackError{}, std::string("qpack: ") + nghttp3_strerror(code));
}

} // namespace

Bytes encodeFields(std::span<const Field> fields) {
    nghttp3_qpack_encoder* encoder = nullptr;
    allocated(nghttp3_qpack_encoder_new(&encoder, 0, nghttp3_mem_default()));
    std::unique_ptr<nghttp3_qpack_encoder, decltype(&nghttp3_qpack_encoder_del)> owner(encoder,
                                                                                       nghttp3_qpack_encoder_del);
    std::vector<nghttp3_nv> pairs;
    for (const Field& field : fields) {
        ByteView name = platform::bytesOf(field.name), value = platform::bytesOf(field.value);
        // The library's C interface lacks the const.
        pairs.push_back({const_cast<std::uint8_t*>(name.data()), const_cast<std::uint8_t*>(value.data()), name.size(),
                         value.size(), NGHTTP3_NV_FLAG_NONE});
    }
    Buffer prefix, lines, encoderStream;
    allocated(nghttp3_qpack_encoder_encode(encoder, &prefix, &lines, &encoderStream, 0, pairs.data(), pairs.size()));
    Bytes section(prefix.bytes().begin(), prefix.bytes().end());
    section.insert(section.end(), lines.bytes().begin(), lines.bytes().end());
    return section;
}

struct FieldSource::State {
    State(ByteView section, std::vector<Field>* collector) : rest(section), collector(collector) {
        allocated(nghttp3_qpack_decoder_new(&decoder, 0, 0, nghttp3_mem_default()));
        allocated(nghttp3_qpack_stream_context_new(&context, 0, nghttp3_mem_default()));
    }
    ~State() {
        nghttp3_qpack_stream_context_del(context);
        nghttp3_qpack_decoder_del(decoder);
    }

    ByteView rest;
    std::vector<Field>* const collector;
    bool ended = false;
    nghttp3_qpack_decoder* decoder = nullptr;
    nghttp3_qpack_stream_context* context = nullptr;
};

FieldSource::FieldSource(ByteView section, std::vector<Field>* collector)
    : state_(std::make_unique<State>(section, collector)) {}
FieldSource::~FieldSource() = default;

Result<std::optional<Field>> FieldSource::Next() {
    while (!state_->ended) {
        nghttp3_qpack_nv pair{};
        std::uint8_t flags = 0;
        nghttp3_ssize taken = nghttp3_qpack_decoder_read_request(state_->decoder, state_->context, &pair, &flags,
                                                                 state_->rest.data(), state_->rest.size(), 1);
        if (taken < 0) return fail(qpackError(static_cast<int>(taken)));
        state_->rest = state_->rest.subspan(static_cast<std::size_t>(taken));
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_FINAL) state_->ended = true;
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_EMIT) {
            Field field{takeText(pair.name), takeText(pair.value)};
            if (state_->collector) state_->collector->push_back(field);
            return field;
        }
        // A section that needs the dynamic table, which we never allowed.
        if (flags & NGHTTP3_QPACK_DECODE_FLAG_BLOCKED) return fail(qpackError(NGHTTP3_ERR_QPACK_DECOMPRESSION_FAILED));
    }
    return std::nullopt;
}

} // namespace engine::http3
