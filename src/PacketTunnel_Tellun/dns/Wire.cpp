#include "PacketTunnel_Tellun/dns/Wire.h"

#include "coding/Text.h"

namespace kestovane {

namespace {

// Length bytes from 64 to 191 count as lengths, read and written; above that they are pointers.
constexpr std::uint8_t longestLabel = 191;

DecodeError decodeError(coding::DomainName::Error error) {
    using enum coding::DomainName::Error;
    switch (error) {
    case cutPointer: return DecodeError::invalidIntegerSize;
    case cutLabel:
    case tooLong:
    case unsupportedLabel: return DecodeError::invalidLabelSize;
    case noLabel:
    case pointerAhead:
    case tooManyPointers: break;
    }
    return DecodeError::invalidLabelOffset;
}

/// Calls `visit` for each piece between dots that is not empty.
void forEachPiece(std::string_view text, const auto& visit) {
    while (!text.empty()) {
        std::string_view piece = text.substr(0, text.find('.'));
        if (!piece.empty()) visit(piece);
        text.remove_prefix(std::min(piece.size() + 1, text.size()));
    }
}

} // namespace

std::string WireReader::readText(std::size_t count) {
    need(count, DecodeError::invalidLabelSize);
    platform::ByteView bytes = take(count);
    if (!coding::isUtf8(bytes)) fail(DecodeError::unicodeDecodingError);
    return std::string(platform::textOf(bytes));
}

std::string WireReader::readName() {
    auto name = coding::DomainName::read(*this, {.longestLabel = longestLabel, .pointersLeadBack = true});
    if (!name) {
        fail(decodeError(name.error()));
        return {};
    }
    std::string text;
    name->forEachLabel([&](platform::ByteView label, bool pointedTo) {
        if (!coding::isUtf8(label)) fail(DecodeError::unicodeDecodingError);
        auto append = [&](std::string_view piece) { text.append(piece) += '.'; };
        // A label may hold dots. Labels behind a pointer are taken from that name's text, where a dot is a
        // border; the name's own are taken whole.
        if (pointedTo)
            forEachPiece(platform::textOf(label), append);
        else
            append(platform::textOf(label));
    });
    return text.empty() ? "." : text;
}

void WireWriter::appendName(std::string_view name) {
    std::string labels;
    forEachPiece(name, [&](std::string_view piece) { (labels += labels.empty() ? "" : ".") += piece; });
    if (!labels_.write(*this, name, labels, longestLabel)) fail("name does not fit: " + std::string(name));
}

void WireWriter::appendText(std::string_view text) {
    if (text.size() > 255) fail("text too long: " + std::string(text));
    write(static_cast<std::uint8_t>(text.size()));
    write(platform::bytesOf(text));
}

} // namespace kestovane
