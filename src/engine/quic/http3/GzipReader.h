#pragma once
// The body inside a gzip stream (RFC 1952).

#include "engine/quic/http3/Message.h"
#include "platform/http/Gzip.h"

#include <array>

namespace engine::http3 {

class GzipReader final : public Body {
public:
    explicit GzipReader(std::shared_ptr<Body> compressed) : compressed_(std::move(compressed)) {}

    /// What is no gzip fails for good.
    StreamProgress Read(std::span<std::uint8_t> buffer) override;
    void Close() override { compressed_->Close(); }

private:
    const std::shared_ptr<Body> compressed_;
    platform::http::GzipDecoder decoder_;
    std::array<std::uint8_t, 16384> input_;
    ByteView waiting_; // in input_
    std::optional<platform::Error> error_;
};

} // namespace engine::http3
