/*
 * Passes on body bytes from the stream while counting down the declared length, if there is one.
 * Any error, the normal end included, stops the watcher, and so does `Close`.
 */
#include "engine/quic/http3/ResponseBody.h"

namespace engine::http3 {

std::optional<platform::Error> ResponseBody::checkContentLengthViolation() {
    // Too much data means that the count is at zero and the current frame still holds bytes.
    if (remaining_ != 0U || stream_->BytesRemainingInFrame() == 0) return std::nullopt;
    if (!std::exchange(violated_, true)) stream_->Cancel(ErrCode::H3_MESSAGE_ERROR);
    return platform::Error("peer sent too much data");
}

StreamProgress ResponseBody::read(std::span<std::uint8_t> buffer) {
    if (auto violation = checkContentLengthViolation()) return {0, violation};
    if (remaining_) buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), *remaining_));
    StreamProgress progress = stream_->Read(buffer);
    if (!remaining_) return progress;
    *remaining_ -= progress.count;
    // Checked again so that the read that uses up the length reports the excess: with 10 declared
    // and 12 in the frame, it returns 10 bytes and the error.
    if (auto violation = checkContentLengthViolation()) {
        progress.error = violation;
    } else if (progress.error && progress.error->is(quic::ErrEOF) && *remaining_ > 0 && !mayBeMissing_) {
        progress.error = quic::ErrUnexpectedEOF;
    }
    return progress;
}

StreamProgress ResponseBody::Read(std::span<std::uint8_t> buffer) {
    StreamProgress progress = read(buffer);
    if (!progress.error) return progress;
    progress.error = maybeReplaceError(*progress.error);
    if (watcher_) watcher_->Stop();
    return progress;
}

void ResponseBody::Close() {
    if (watcher_) watcher_->Stop();
    stream_->CancelRead(ErrCode::H3_REQUEST_CANCELLED);
}

} // namespace engine::http3
