#include "engine/quic/http3/Frames.h"

#include <fmt/format.h>

namespace engine::http3 {

namespace {

namespace type {
constexpr std::uint64_t data = 0x00, headers = 0x01, settings = 0x04, goAway = 0x07;
}
namespace setting {
constexpr std::uint64_t maxFieldSectionSize = 0x06, enableConnectProtocol = 0x08, h3Datagram = 0x33;
}
constexpr std::uint64_t maxSettingsSize = 8192;

bool isReserved(std::uint64_t frameType) {
    return frameType == 0x02 || frameType == 0x06 || frameType == 0x08 || frameType == 0x09;
}

void appendHeader(Bytes& buffer, std::uint64_t frameType, std::uint64_t length) {
    quic::quicvarint::Append(buffer, frameType);
    quic::quicvarint::Append(buffer, length);
}

Result<SettingsFrame> parseSettingsFrame(ByteView payload) {
    SettingsFrame frame;
    bool seenDatagram = false, seenExtendedConnect = false;
    auto flag = [](bool& seen, bool& value, std::uint64_t id, std::uint64_t received, const char* name) -> Result<> {
        if (std::exchange(seen, true)) return fail(fmt::format("duplicate setting: {}", id));
        if (received > 1) return fail(fmt::format("invalid value for {}: {}", name, received));
        value = received == 1;
        return {};
    };

    quic::Reader reader(payload);
    while (reader.remaining() > 0) {
        std::uint64_t id = reader.varint();
        std::uint64_t value = reader.varint();
        if (reader.error()) return fail(*reader.error());

        Result<> taken;
        if (id == setting::maxFieldSectionSize) {
            if (frame.MaxFieldSectionSize >= 0) return fail(fmt::format("duplicate setting: {}", id));
            frame.MaxFieldSectionSize = static_cast<std::int64_t>(value);
        } else if (id == setting::enableConnectProtocol) {
            taken = flag(seenExtendedConnect, frame.ExtendedConnect, id, value, "SETTINGS_ENABLE_CONNECT_PROTOCOL");
        } else if (id == setting::h3Datagram) {
            taken = flag(seenDatagram, frame.Datagram, id, value, "SETTINGS_H3_DATAGRAM");
        } else if (!frame.Other.emplace(id, value).second) {
            return fail(fmt::format("duplicate setting: {}", id));
        }
        if (!taken) return fail(taken.error());
    }
    return frame;
}

} // namespace

void Append(Bytes& buffer, const DataFrame& frame) { appendHeader(buffer, type::data, frame.Length); }
void Append(Bytes& buffer, const HeadersFrame& frame) { appendHeader(buffer, type::headers, frame.Length); }

void Append(Bytes& buffer, const SettingsFrame& frame) {
    Bytes payload;
    auto add = [&](std::uint64_t id, std::uint64_t value) { appendHeader(payload, id, value); };
    if (frame.MaxFieldSectionSize >= 0) {
        add(setting::maxFieldSectionSize, static_cast<std::uint64_t>(frame.MaxFieldSectionSize));
    }
    if (frame.Datagram) add(setting::h3Datagram, 1);
    if (frame.ExtendedConnect) add(setting::enableConnectProtocol, 1);
    for (auto [id, value] : frame.Other) add(id, value);
    appendHeader(buffer, type::settings, payload.size());
    quic::append(buffer, payload);
}

std::optional<std::uint64_t> FrameParser::takeVarint(ByteView& data) {
    while (!data.empty()) {
        varint_.push_back(data.front());
        data = data.subspan(1);
        if (varint_.size() < std::size_t{1} << (varint_.front() >> 6)) continue;
        std::uint64_t value = quic::quicvarint::Parse(varint_)->value;
        varint_.clear();
        return value;
    }
    return std::nullopt;
}

bool FrameParser::takePayload(ByteView& data) {
    ByteView part = data.first(std::min<std::uint64_t>(data.size(), length_ - payload_.size()));
    quic::append(payload_, part);
    data = data.subspan(part.size());
    return payload_.size() == length_;
}

Result<std::optional<Frame>> FrameParser::ParseNext(ByteView& data) {
    for (;;) {
        switch (stage_) {
        case Stage::Type: {
            auto value = takeVarint(data);
            if (!value) return std::nullopt;
            type_ = *value;
            stage_ = Stage::Length;
            break;
        }
        case Stage::Length: {
            auto value = takeVarint(data);
            if (!value) return std::nullopt;
            length_ = *value;
            stage_ = Stage::Type;
            if (type_ == type::data) return DataFrame{length_};
            if (type_ == type::headers) return HeadersFrame{length_};
            if (isReserved(type_)) {
                return fail(platform::Error::with(ReservedFrameType{type_},
                                                  fmt::format("http3: reserved frame type: {}", type_)));
            }
            if (type_ == type::settings && length_ > maxSettingsSize) {
                return fail(fmt::format("unexpected size for SETTINGS frame: {}", length_));
            }
            payload_.clear();
            stage_ = type_ == type::settings ? Stage::Settings : type_ == type::goAway ? Stage::GoAway : Stage::Skip;
            break;
        }
        case Stage::Settings: {
            if (!takePayload(data)) return std::nullopt;
            stage_ = Stage::Type;
            Result<SettingsFrame> frame = parseSettingsFrame(payload_);
            if (!frame) return fail(frame.error());
            return std::move(*frame);
        }
        case Stage::GoAway: {
            // The integer alone says how long the payload is; the frame's length must agree.
            std::size_t taken = data.size() + varint_.size();
            auto value = takeVarint(data);
            if (!value) return std::nullopt;
            if (taken - data.size() != length_) return fail("GOAWAY frame: inconsistent length");
            stage_ = Stage::Type;
            return GoAwayFrame{static_cast<quic::StreamID>(*value)};
        }
        case Stage::Skip: {
            std::uint64_t skipped = std::min<std::uint64_t>(data.size(), length_);
            data = data.subspan(skipped);
            length_ -= skipped;
            if (length_ > 0) return std::nullopt;
            stage_ = Stage::Type;
            break;
        }
        }
    }
}

} // namespace engine::http3
