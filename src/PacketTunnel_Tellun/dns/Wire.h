#pragma once
// The byte forms that messages and records share. Only for the files of this folder.

#include "PacketTunnel_Tellun/dns/Message.h"
#include "coding/DomainName.h"

namespace kestovane {

class WireReader : public coding::MessageReader<DecodeError> {
public:
    using MessageReader::MessageReader;

    std::uint8_t readUInt8() { return readInteger<std::uint8_t>(); }
    std::uint16_t readUInt16() { return readInteger<std::uint16_t>(); }
    std::uint32_t readUInt32() { return readInteger<std::uint32_t>(); }
    /// The next `count` bytes, which must be UTF-8.
    std::string readText(std::size_t count);
    std::string readName();

private:
    template <class T>
    T readInteger() {
        need(sizeof(T), DecodeError::invalidIntegerSize);
        return read<T>();
    }
};

class WireWriter : public coding::MessageWriter<std::string> {
public:
    using MessageWriter::MessageWriter;

    void appendName(std::string_view name);
    /// The length in a byte, then the text.
    void appendText(std::string_view text);

private:
    coding::DomainNameWriter labels_;
};

ResourceRecord readRecord(WireReader&);
void serialize(const ResourceRecord&, WireWriter& onto);

} // namespace kestovane
