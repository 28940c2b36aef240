#include "engine/quic/http3/Trace.h"

namespace engine::http3 {

namespace {

/// A frame of a kind whose content isn't recorded.
trace::Frame frameOfType(std::uint64_t type, std::uint64_t length) {
    switch (type) {
    case 0x00: return DataFrame{length};
    case 0x03: return trace::CancelPushFrame{};
    case 0x05: return trace::PushPromiseFrame{};
    case 0x0d: return trace::MaxPushIDFrame{};
    case 0x02:
    case 0x06:
    case 0x08:
    case 0x09: return trace::ReservedFrame{type};
    default: return trace::UnknownFrame{type};
    }
}

} // namespace

void FrameObserver::observe(ByteView bytes) {
    if (!recorder_) return;
    quic::append(pending_, bytes);
    ByteView rest = pending_;
    while (!rest.empty()) {
        std::size_t taken = std::min<std::uint64_t>(skip_, rest.size());
        skip_ -= taken;
        if (taken == 0) taken = takeFrame(rest);
        if (taken == 0) break; // more bytes are needed
        rest = rest.subspan(taken);
    }
    pending_.erase(pending_.begin(), pending_.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

/// How much of `data` is done with.
std::size_t FrameObserver::takeFrame(ByteView data) {
    constexpr std::uint64_t headers = 0x01, settings = 0x04, goAway = 0x07;
    constexpr std::uint64_t maxRecorded = 1 << 20; // larger ones are only counted

    quic::Reader reader(data);
    std::uint64_t type = reader.varint();
    std::uint64_t length = reader.varint();
    if (reader.error()) return 0;
    std::size_t headerLength = reader.consumed();
    bool hasContent = (type == headers || type == settings || type == goAway) && length <= maxRecorded;
    if (!hasContent) {
        skip_ = length;
        record(headerLength, length, frameOfType(type, length));
        return headerLength;
    }
    if (reader.remaining() < length) return 0;

    ByteView payload = reader.bytes(length);
    if (type == headers) {
        trace::HeadersFrame frame;
        FieldSource source(payload);
        for (auto field = source.Next(); field && *field; field = source.Next()) frame.HeaderFields.push_back(**field);
        record(headerLength, length, std::move(frame));
    } else {
        ByteView whole = data.first(reader.consumed());
        auto frame = FrameParser().ParseNext(whole);
        if (frame && *frame) {
            if (auto* known = std::get_if<SettingsFrame>(&**frame)) record(headerLength, length, *known);
            if (auto* known = std::get_if<GoAwayFrame>(&**frame)) record(headerLength, length, *known);
        }
    }
    return reader.consumed();
}

void FrameObserver::record(std::size_t headerLength, std::uint64_t length, trace::Frame frame) {
    const trace::RawInfo raw{static_cast<quic::ByteCount>(headerLength + length), static_cast<quic::ByteCount>(length)};
    if (direction_ == Direction::Received) {
        recorder_->RecordEvent(trace::FrameParsed{streamID_, raw, std::move(frame)});
    } else {
        recorder_->RecordEvent(trace::FrameCreated{streamID_, raw, std::move(frame)});
    }
}

} // namespace engine::http3
