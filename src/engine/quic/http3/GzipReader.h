#pragma once
// Decompresses a gzip stream (RFC 1952) piece by piece, as a response's body arrives.

#include "engine/quic/http3/Errors.h"

#include <memory>

namespace engine::http3 {

class GzipReader {
public:
    GzipReader();
    ~GzipReader();

    /// Appends what comes out to `output`. Fails for data that is no gzip, and with `bodyTooLong` once `output`
    /// would grow beyond `maxSize`.
    Result<> Write(platform::ByteView compressed, platform::Bytes& output, std::size_t maxSize);

    /// To be called at the end of the input: fails when it was cut short.
    Result<> Finish() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace engine::http3
