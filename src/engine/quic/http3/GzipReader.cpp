#include "engine/quic/http3/GzipReader.h"

namespace engine::http3 {

StreamProgress GzipReader::Read(std::span<std::uint8_t> buffer) {
    if (error_ || buffer.empty()) return {0, error_};
    for (;;) {
        auto plain = decoder_.decode(waiting_, buffer);
        if (!plain) error_ = plain.error();
        if (!plain || *plain > 0) return {plain.value_or(0), error_};

        auto [count, error] = compressed_->Read(input_);
        waiting_ = ByteView(input_).first(count);
        if (count > 0 || !error) continue;
        return {0, error->is(quic::ErrEOF) && !decoder_.isBetweenMembers() ? quic::ErrUnexpectedEOF : *error};
    }
}

} // namespace engine::http3
