#include "engine/dns/Wire.h"

#include "engine/dns/Message.h"

namespace engine::dns {

std::string WireReader::unpackName() {
    auto name = coding::DomainName::read(*this, nameRules);
    if (!name) {
        using enum coding::DomainName::Error;
        switch (name.error()) {
        case noLabel: fail("buffer unferflow while unpacking name"); break;
        case cutLabel:
        case cutPointer: fail("buffer underflow while unpacking name"); break;
        case pointerAhead:
        case tooManyPointers: fail("number of compression pointers exceeded"); break;
        case unsupportedLabel: fail("unsupported label type"); break;
        case tooLong: fail("name size limits exceeded while unpacking name"); break;
        }
        return {};
    }
    std::string text;
    name->forEachLabel([&](platform::ByteView label, bool) {
        if (!text.empty()) text += '.';
        text += platform::textOf(label);
    });
    return text;
}

void WireWriter::packName(std::string_view name) {
    std::string lower = lowerCased(name);
    if (lower.ends_with('.')) lower.pop_back();
    if (lower.empty()) {
        need(1, "buffer overflow while packing name");
        write(std::uint8_t{0});
        return;
    }

    if (auto written = names_.write(*this, lower, lower, nameRules.longestLabel); !written) {
        using enum coding::DomainNameWriter::Error;
        switch (written.error()) {
        case noRoom: return fail("buffer overflow while packing name");
        case emptyLabel: return fail("empty label while packing name");
        case labelTooLong: return fail("label size limits exceeded while packing name");
        case nameTooLong: return fail("name size limits exceeded while packing name");
        }
    }
}

void WireWriter::rewind(std::size_t position) {
    MessageWriter::rewind(position);
    names_.rewind(position);
}

} // namespace engine::dns
