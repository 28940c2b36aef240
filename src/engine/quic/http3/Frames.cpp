/*
 * Writes HTTP/3 frames and parses them from input that may arrive in pieces of any size.
 * ParseNext() runs through stages, type, then length, then what beginPayload() chooses, and keeps
 * its place in the members, so an empty result means that it needs more bytes. DATA and HEADERS
 * are returned once their header is known: the caller must take exactly that much payload before
 * the next call. SETTINGS and GOAWAY are read to their end here, and other frames are skipped or
 * refused.
 */
#include "engine/quic/http3/Frames.h"

#include "engine/quic/http3/Trace.h"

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

// beginPayload() fails on these, whereas other types that it doesn't know are skipped.
bool isReserved(std::uint64_t frameType) {
    return frameType == 0x02 || frameType == 0x06 || frameType == 0x08 || frameType == 0x09;
}

// Two integers in a row, which is also the form of a single setting, so the SETTINGS writer uses
// it for its pairs.
void appendHeader(Bytes& buffer, std::uint64_t frameType, std::uint64_t length) {
    quic::quicvarint::Append(buffer, frameType);
    quic::quicvarint::Append(buffer, length);
}

Result<trace::SettingsFrame> parseSettingsFrame(ByteView payload) {
    trace::SettingsFrame frame;
    // The optional tells a setting that was absent from one that was 0, so a second 0 is a
    // duplicate as well.
    auto flag = [](std::optional<bool>& setting, std::uint64_t id, std::uint64_t value, const char* name) -> Result<> {
        if (setting) return fail(fmt::format("duplicate setting: {}", id));
        if (value > 1) return fail(fmt::format("invalid value for {}: {}", name, value));
        setting = value == 1;
        return {};
    };

    quic::Reader reader(payload);
    while (reader.remaining() > 0) {
        std::uint64_t id = reader.varint();
        std::uint64_t value = reader.varint();
        // One check after both reads also catches a payload that ends in the middle of a pair. An
        // empty payload is valid and sets nothing.
        if (reader.error()) return fail(*reader.error());

        Result<> taken;
        if (id == setting::maxFieldSectionSize) {
            // A negative size means that none was given. A QUIC integer has at most 62 bits, so
            // the cast below can't produce a negative one.
            if (frame.MaxFieldSectionSize >= 0) return fail(fmt::format("duplicate setting: {}", id));
            frame.MaxFieldSectionSize = static_cast<std::int64_t>(value);
        } else if (id == setting::enableConnectProtocol) {
            taken = flag(frame.ExtendedConnect, id, value, "SETTINGS_ENABLE_CONNECT_PROTOCOL");
        } else if (id == setting::h3Datagram) {
            taken = flag(frame.Datagram, id, value, "SETTINGS_H3_DATAGRAM");
        } else if (!frame.Other.emplace(id, value).second) {
            return fail(fmt::format("duplicate setting: {}", id));
        }
        if (!taken) return fail(taken.error());
    }
    return frame;
}

/// A frame whose payload is of no interest, as a recorder hears of it.
trace::Frame skippedFrame(std::uint64_t frameType) {
    switch (frameType) {
    case 0x03: return trace::CancelPushFrame{};
    case 0x05: return trace::PushPromiseFrame{};
    case 0x0d: return trace::MaxPushIDFrame{};
    default: return trace::UnknownFrame{frameType};
    }
}

} // namespace

void Append(Bytes& buffer, const DataFrame& frame) { appendHeader(buffer, type::data, frame.Length); }
void Append(Bytes& buffer, const HeadersFrame& frame) { appendHeader(buffer, type::headers, frame.Length); }

// The payload is built first, because its length goes in front of it. Flags that are off are left
// out: with ExtendedConnect alone the frame is 04 02 08 01.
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

// MARK: parsing

std::optional<std::uint64_t> FrameParser::takeVarint(ByteView& data) {
    while (!data.empty()) {
        // The bytes are kept in varint_ between calls, so an integer may be split anywhere. After
        // 0x40 one byte is missing; when 0x25 follows, the value is 37.
        varint_.push_back(data.front());
        data = data.subspan(1);
        if (missingOfVarint() > 0) continue;
        std::uint64_t value = quic::quicvarint::Parse(varint_)->value;
        varint_.clear();
        return value;
    }
    return std::nullopt;
}

/// Of the current integer; 1 before its first byte.
std::size_t FrameParser::missingOfVarint() const {
    // The top two bits of the first byte give the whole length: 1, 2, 4 or 8 bytes.
    return varint_.empty() ? 1 : (std::size_t{1} << (varint_.front() >> 6)) - varint_.size();
}

// The least that the current frame still needs, so a caller that reads no more than this never
// takes bytes that lie beyond the frame. At the start of a frame it is 2: one byte of type and one
// of length.
std::size_t FrameParser::Wanted() const {
    switch (stage_) {
    case Stage::Type: return missingOfVarint() + 1; // the length takes a byte at least
    case Stage::Length:
    case Stage::GoAway: return missingOfVarint();
    case Stage::Settings: return length_ - payload_.size();
    case Stage::Skip: return length_;
    }
    return 1;
}

bool FrameParser::takePayload(ByteView& data) {
    // Leaves bytes of the following frame in `data`. An empty payload is complete at once, even
    // without input.
    ByteView part = data.first(std::min<std::uint64_t>(data.size(), length_ - payload_.size()));
    quic::append(payload_, part);
    data = data.subspan(part.size());
    return payload_.size() == length_;
}

/// Type and length are known: a frame whose payload the caller takes, or the next stage.
Result<std::optional<Frame>> FrameParser::beginPayload() {
    const trace::RawInfo whole = trace::rawInfo(headerLen_ + length_, length_);
    // Set before the branches, so that after DATA and HEADERS the parser is ready for the next
    // frame; the stages chosen below replace it.
    stage_ = Stage::Type;
    if (type_ == type::data) {
        recordEvent(recorder_, [&] { return trace::FrameParsed{streamID_, whole, trace::DataFrame{}}; });
        return DataFrame{length_};
    }
    // Carries the header's length along, since no event is recorded for it here.
    if (type_ == type::headers) return HeadersFrame{length_, headerLen_};
    if (isReserved(type_)) {
        recordEvent(recorder_, [&] { return trace::FrameParsed{streamID_, whole, trace::ReservedFrame{type_}}; });
        return fail(
            platform::Error::with(ReservedFrameType{type_}, fmt::format("http3: reserved frame type: {}", type_)));
    }

    payload_.clear();
    if (type_ == type::settings) {
        // SETTINGS is collected in memory, so its size is checked before any of it is taken: 8192
        // bytes pass, 8193 don't.
        if (length_ > maxSettingsSize) return fail(fmt::format("unexpected size for SETTINGS frame: {}", length_));
        stage_ = Stage::Settings;
    } else if (type_ == type::goAway) {
        stage_ = Stage::GoAway;
    } else {
        stage_ = Stage::Skip;
        recordEvent(recorder_, [&] {
            return trace::FrameParsed{streamID_, trace::rawInfo(headerLen_, length_), skippedFrame(type_)};
        });
    }
    return std::nullopt;
}

Result<std::optional<Frame>> FrameParser::ParseNext(ByteView& data) {
    for (;;) {
        // Includes the bytes of an integer begun in an earlier call. If one byte was kept and one
        // arrives to complete it, this is 2 and nothing is left, so the header length grows by 2
        // and not by 1.
        const std::size_t available = data.size() + varint_.size();
        switch (stage_) {
        case Stage::Type: {
            auto value = takeVarint(data);
            if (!value) return std::nullopt;
            type_ = *value;
            headerLen_ = available - data.size();
            stage_ = Stage::Length;
            break;
        }
        case Stage::Length: {
            auto value = takeVarint(data);
            if (!value) return std::nullopt;
            length_ = *value;
            headerLen_ += available - data.size();
            // Returns on an error or a finished frame; an empty result means that another stage
            // was set, and the loop goes on with the same input.
            if (auto frame = beginPayload(); !frame || *frame) return frame;
            break;
        }
        case Stage::Settings: {
            if (!takePayload(data)) return std::nullopt;
            stage_ = Stage::Type;
            Result<trace::SettingsFrame> frame = parseSettingsFrame(payload_);
            if (!frame) return fail(frame.error());
            recordEvent(recorder_, [&] {
                return trace::FrameParsed{streamID_, trace::rawInfo(headerLen_ + length_, length_), *frame};
            });
            return SettingsFrame{.MaxFieldSectionSize = frame->MaxFieldSectionSize,
                                 .Datagram = frame->Datagram.value_or(false),
                                 .ExtendedConnect = frame->ExtendedConnect.value_or(false),
                                 .Other = std::move(frame->Other)};
        }
        case Stage::GoAway: {
            // The integer alone says how long the payload is; the frame's length must agree.
            auto value = takeVarint(data);
            if (!value) return std::nullopt;
            // A two-byte integer in a frame of length 1 fails here, and so does a one-byte integer
            // in a frame of length 3.
            if (available - data.size() != length_) return fail("GOAWAY frame: inconsistent length");
            stage_ = Stage::Type;
            const auto id = static_cast<quic::StreamID>(*value);
            recordEvent(recorder_, [&] {
                return trace::FrameParsed{streamID_, trace::rawInfo(headerLen_ + length_, length_),
                                          trace::GoAwayFrame{id}};
            });
            return GoAwayFrame{id};
        }
        case Stage::Skip: {
            std::uint64_t skipped = std::min<std::uint64_t>(data.size(), length_);
            data = data.subspan(skipped);
            // Counted down in place and nothing is stored, so a skipped frame may have any length.
            // At 0 the next frame is started within the same call.
            length_ -= skipped;
            if (length_ > 0) return std::nullopt;
            stage_ = Stage::Type;
            break;
        }
        }
    }
}

} // namespace engine::http3
