#pragma once
// The body inside a gzip stream (RFC 1952).

#include "engine/quic/http3/Message.h"

namespace engine::http3 {

class GzipReader final : public Body {
public:
    explicit GzipReader(std::shared_ptr<Body> compressed);
    ~GzipReader() override;

    /// What is no gzip fails for good.
    StreamProgress Read(std::span<std::uint8_t> buffer) override;
    void Close() override { compressed_->Close(); }

private:
    struct State;
    const std::shared_ptr<Body> compressed_;
    const std::unique_ptr<State> state_;
    std::optional<platform::Error> error_;
};

} // namespace engine::http3
