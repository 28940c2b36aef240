/*
 * Builds frames as plain bytes that a script can join with +, such as headers({ok}) + data("hi").
 */
#pragma once
// What a scripted server sends, frame by frame.

#include "engine/quic/http3/Frames.h"
#include "engine/quic/http3/HeaderFields.h"

namespace engine::http3 {

inline Bytes operator+(Bytes a, const Bytes& b) {
    quic::append(a, b);
    return a;
}
inline Bytes headers(std::vector<Field> fields) { return headersFrame(fields); }
// "hi" becomes 00 02 68 69: type, length, then the text.
inline Bytes data(std::string_view text) {
    Bytes frame;
    Append(frame, DataFrame{text.size()});
    quic::append(frame, platform::bytesOf(text));
    return frame;
}
inline const Field ok{":status", "200"};

} // namespace engine::http3
