#pragma once
// The records of DNS messages, as plain values.

#include "PacketTunnel_Tellun/dns/IP.h"

#include <map>
#include <variant>
#include <vector>

namespace kestovane {

/// What every record has.
struct RecordFields {
    std::string name; // dotted; with a final dot when it was read
    bool unique = false; // the top bit of the class
    std::uint16_t internetClass = 1;
    std::uint32_t ttl = 0; // seconds
};

/// Any kind that has no type of its own below; its data stays as it stood in the message.
struct Record : RecordFields {
    std::uint16_t type = 0;
    platform::Bytes data;
};

/// An address. Records are equal when their names are.
template <class Address>
struct HostRecord : RecordFields {
    Address ip;
    friend bool operator==(const HostRecord& a, const HostRecord& b) { return a.name == b.name; }
};

struct AliasRecord : RecordFields {
    std::string canonicalName;
};

struct StartOfAuthorityRecord : RecordFields {
    std::string mname, rname;
    std::uint32_t serial = 0;
    std::int32_t refresh = 0, retry = 0, expire = 0;
    std::uint32_t minimum = 0;
};

struct PointerRecord : RecordFields {
    std::string destination;
    friend bool operator==(const PointerRecord& a, const PointerRecord& b) {
        return a.name == b.name && a.destination == b.destination;
    }
};

struct TextRecord : RecordFields {
    std::map<std::string, std::string> attributes; // from strings of the form key=value
    std::vector<std::string> values;               // the other strings; only read, never written
};

/// Records are equal when their names are.
struct ServiceRecord : RecordFields {
    std::uint16_t priority = 0, weight = 0, port = 0;
    std::string server;
    friend bool operator==(const ServiceRecord& a, const ServiceRecord& b) { return a.name == b.name; }
};

using ResourceRecord = std::variant<Record, HostRecord<IPv4>, HostRecord<IPv6>, AliasRecord, StartOfAuthorityRecord,
                                    PointerRecord, TextRecord, ServiceRecord>;

RecordFields& fieldsOf(ResourceRecord&);
const RecordFields& fieldsOf(const ResourceRecord&);

/// "A(example.com., 60, 192.0.2.1)": type, name, TTL and value.
std::string debugDescription(const ResourceRecord&);

} // namespace kestovane

template <class Address>
struct std::hash<kestovane::HostRecord<Address>> {
    std::size_t operator()(const auto& record) const { return std::hash<std::string>()(record.name); }
};
template <>
struct std::hash<kestovane::ServiceRecord> {
    std::size_t operator()(const auto& record) const { return std::hash<std::string>()(record.name); }
};
template <>
struct std::hash<kestovane::PointerRecord> {
    std::size_t operator()(const auto& record) const { return std::hash<std::string>()(record.destination); }
};
