#pragma once
// The records of the engine's DNS messages. Names are labels joined by dots, without a final dot; the root is "".

#include "platform/Bytes.h"

#include <string>
#include <variant>
#include <vector>

namespace engine::dns {

class WireReader;
class WireWriter;
struct A;
struct NS;
struct CNAME;
struct SOA;
struct PTR;
struct TXT;
struct AAAA;
struct OPT;
struct UnknownGenericRecord;
using ResourceRecord = std::variant<A, NS, CNAME, SOA, PTR, TXT, AAAA, OPT, UnknownGenericRecord>;

class ResourceRecordHeader {
public:
    ResourceRecordHeader() = default;
    ResourceRecordHeader(std::string name, std::uint16_t recordClass, std::uint32_t timeToLive)
        : Name(std::move(name)), Class(recordClass), TimeToLive(timeToLive) {}

    std::string Name;
    std::uint16_t Class = 1;
    std::uint32_t TimeToLive = 0; // seconds

private:
    friend ResourceRecord unpackRecord(WireReader&);
    friend void packRecord(const ResourceRecord&, WireWriter&);
    std::uint16_t recordType_ = 0; // as read; records without a kind of their own are written with it
    std::uint16_t dataLength_ = 0; // as read
};

struct A {
    static constexpr std::uint16_t typeCode = 1;
    ResourceRecordHeader Header;
    platform::Bytes IPv4; // 4 bytes, or 16 in the form ::ffff:a.b.c.d
};
struct NS {
    static constexpr std::uint16_t typeCode = 2;
    ResourceRecordHeader Header;
    std::string Name;
};
struct CNAME {
    static constexpr std::uint16_t typeCode = 5;
    ResourceRecordHeader Header;
    std::string Name;
};
struct SOA {
    static constexpr std::uint16_t typeCode = 6;
    ResourceRecordHeader Header;
    std::string MName, RName;
    std::uint32_t Serial = 0, Refresh = 0, Retry = 0, Expire = 0, Minimum = 0;
};
struct PTR {
    static constexpr std::uint16_t typeCode = 12;
    ResourceRecordHeader Header;
    std::string Name;
};
struct TXT {
    static constexpr std::uint16_t typeCode = 16;
    ResourceRecordHeader Header;
    std::vector<std::string> Text; // at most 255 bytes each
};
struct AAAA {
    static constexpr std::uint16_t typeCode = 28;
    ResourceRecordHeader Header;
    platform::Bytes IPv6; // 16 bytes, or 4, which are written as ::ffff:a.b.c.d
};
/// What the querier can take. The header's class holds its UDP size; options are neither kept nor written.
struct OPT {
    static constexpr std::uint16_t typeCode = 41;
    ResourceRecordHeader Header;
    std::uint16_t UDPSize() const { return Header.Class; }
    void SetUDPSize(std::uint16_t size) { Header.Class = size; }
};
/// Every other kind, as it was read, but for pointers to names.
struct UnknownGenericRecord {
    ResourceRecordHeader Header;
    platform::Bytes Data;
};

inline const ResourceRecordHeader& GetHeader(const ResourceRecord& record) {
    return std::visit([](const auto& kind) -> const ResourceRecordHeader& { return kind.Header; }, record);
}

} // namespace engine::dns
