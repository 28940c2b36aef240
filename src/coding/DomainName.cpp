#include "coding/DomainName.h"

namespace coding {

namespace {

constexpr std::uint8_t pointerMark = 0xC0;
constexpr std::uint16_t pointerReach = 0x3FFF;
// A name has at most 127 labels, so no sensible one has more pointers than this.
constexpr int mostPointers = 126;

} // namespace

std::expected<DomainName, DomainName::Error> DomainName::read(ByteReader& reader, Rules rules) {
    DomainName name;
    ByteReader walk = reader;
    std::size_t runStart = walk.position();
    int pointers = 0;
    while (true) {
        if (walk.remaining() == 0) return std::unexpected(Error::noLabel);
        const std::size_t start = walk.position();
        const std::uint8_t length = walk.read<std::uint8_t>();

        if (length >= pointerMark) {
            walk = ByteReader(walk.data(), start);
            const std::uint16_t target = walk.read<std::uint16_t>() & pointerReach;
            if (walk.failed()) return std::unexpected(Error::cutPointer);
            if (rules.pointersLeadBack && target >= runStart) return std::unexpected(Error::pointerAhead);
            if (pointers++ == 0) {
                reader = walk;
                name.ownSize_ = name.size_;
            }
            if (pointers > mostPointers) return std::unexpected(Error::tooManyPointers);
            walk = ByteReader(walk.data(), target);
            runStart = target;
            continue;
        }

        if (length > rules.longestLabel) return std::unexpected(Error::unsupportedLabel);
        if (length == 0) break;
        platform::ByteView label = walk.take(length);
        if (walk.failed()) return std::unexpected(Error::cutLabel);
        // One byte is kept for the closing zero.
        if (name.size_ + 1 + length > longest - 1) return std::unexpected(Error::tooLong);
        name.labels_[name.size_++] = length;
        std::ranges::copy(label, name.labels_.begin() + static_cast<std::ptrdiff_t>(name.size_));
        name.size_ += length;
    }
    if (pointers == 0) reader = walk;
    return name;
}

std::expected<void, DomainNameWriter::Error>
DomainNameWriter::write(ByteWriter& writer, std::string_view text, std::string_view labels, std::uint8_t longestLabel) {
    if (!labels.empty() && labels.size() + 2 > DomainName::longest) return std::unexpected(Error::nameTooLong);
    if (labels.ends_with('.')) return std::unexpected(Error::emptyLabel);
    for (std::string_view ending = text;; ending = labels) {
        if (auto known = offsets_.find(ending); known != offsets_.end()) {
            writer.write(static_cast<std::uint16_t>(pointerMark << 8 | known->second));
            break;
        }
        if (writer.position() <= pointerReach) offsets_.emplace(ending, static_cast<std::uint16_t>(writer.position()));

        std::string_view label = labels.substr(0, labels.find('.'));
        if (label.empty() && !labels.empty()) return std::unexpected(Error::emptyLabel);
        if (label.size() > longestLabel) return std::unexpected(Error::labelTooLong);
        if (!label.empty()) {
            writer.write(static_cast<std::uint8_t>(label.size()));
            writer.write(platform::bytesOf(label));
            labels.remove_prefix(std::min(label.size() + 1, labels.size()));
        }
        if (labels.empty()) {
            writer.write(std::uint8_t{0});
            break;
        }
    }
    if (writer.failed()) return std::unexpected(Error::noRoom);
    return {};
}

void DomainNameWriter::rewind(std::size_t position) {
    std::erase_if(offsets_, [&](const auto& entry) { return entry.second >= position; });
}

} // namespace coding
