#pragma once
// The body of a response as it arrives, held to the length that its header section declared.

#include "engine/quic/http3/CancelWatcher.h"
#include "engine/quic/http3/Stream.h"

namespace engine::http3 {

class ResponseBody final : public Body {
public:
    struct Length {
        std::optional<std::uint64_t> declared;
        bool mayBeMissing = false; // the header section describes a body that was not asked for
    };
    /// The end of the body, or of the interest in it, ends `watcher`; there may be none.
    ResponseBody(std::shared_ptr<Stream> stream, Length length, std::shared_ptr<CancelWatcher> watcher)
        : stream_(std::move(stream)), remaining_(length.declared), mayBeMissing_(length.mayBeMissing),
          watcher_(std::move(watcher)) {}

    StreamProgress Read(std::span<std::uint8_t> buffer) override;
    void Close() override;

private:
    StreamProgress read(std::span<std::uint8_t> buffer);
    /// Ends the stream when the server sends more than it declared.
    std::optional<platform::Error> checkContentLengthViolation();

    const std::shared_ptr<Stream> stream_;
    std::optional<std::uint64_t> remaining_;
    const bool mayBeMissing_;
    bool violated_ = false;
    const std::shared_ptr<CancelWatcher> watcher_;
};

} // namespace engine::http3
