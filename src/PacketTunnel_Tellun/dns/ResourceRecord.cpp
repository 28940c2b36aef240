#include "PacketTunnel_Tellun/dns/ResourceRecord.h"

#include "PacketTunnel_Tellun/dns/Vocabulary.h"
#include "PacketTunnel_Tellun/dns/Wire.h"
#include "platform/Overloaded.h"

namespace kestovane {

using platform::Overloaded;

namespace {

constexpr std::uint16_t uniqueBit = 0x8000;

template <class Address>
HostRecord<Address> readHost(WireReader& reader, RecordFields fields) {
    const std::uint16_t length = reader.readUInt16();
    reader.need(length, DecodeError::invalidDataSize);
    auto ip = Address::fromNetworkBytes(reader.take(length));
    if (!ip) reader.fail(DecodeError::invalidIPAddress);
    return {std::move(fields), ip.value_or(Address{})};
}

/// Reads data that must fill its announced length exactly.
template <class R>
R readExactly(WireReader& reader, R (*read)(WireReader&, RecordFields), RecordFields fields) {
    const std::uint16_t length = reader.readUInt16();
    const std::size_t start = reader.position();
    R record = read(reader, std::move(fields));
    if (reader.position() != start + length) reader.fail(DecodeError::invalidDataSize);
    return record;
}

StartOfAuthorityRecord readStartOfAuthority(WireReader& reader, RecordFields fields) {
    auto seconds = [&] { return static_cast<std::int32_t>(reader.readUInt32()); };
    // Braces keep the order of the fields.
    return {std::move(fields), reader.readName(), reader.readName(), reader.readUInt32(),
            seconds(),         seconds(),         seconds(),         reader.readUInt32()};
}

ServiceRecord readService(WireReader& reader, RecordFields fields) {
    return {std::move(fields), reader.readUInt16(), reader.readUInt16(), reader.readUInt16(), reader.readName()};
}

TextRecord readText(WireReader& reader, RecordFields fields) {
    TextRecord record{std::move(fields), {}, {}};
    const std::uint16_t length = reader.readUInt16();
    const std::size_t end = reader.position() + length;
    while (reader.position() < end && !reader.failure()) {
        const std::uint8_t size = reader.readUInt8();
        if (size == 0) break;
        std::string text = reader.readText(size);
        if (auto equals = text.find('='); equals == text.npos)
            record.values.push_back(std::move(text));
        else
            record.attributes.insert_or_assign(text.substr(0, equals), text.substr(equals + 1));
    }
    return record;
}

Record readAnyOther(WireReader& reader, RecordFields fields, std::uint16_t type) {
    const std::uint16_t length = reader.readUInt16();
    reader.need(length, DecodeError::invalidDataSize);
    platform::ByteView data = reader.take(length);
    return {std::move(fields), type, {data.begin(), data.end()}};
}

std::uint16_t typeOf(const ResourceRecord& record) {
    return std::visit(Overloaded{[](const Record& r) { return r.type; },
                                 [](const HostRecord<IPv4>&) { return RecordType::host; },
                                 [](const HostRecord<IPv6>&) { return RecordType::host6; },
                                 [](const AliasRecord&) { return RecordType::alias; },
                                 [](const StartOfAuthorityRecord&) { return RecordType::startOfAuthority; },
                                 [](const PointerRecord&) { return RecordType::pointer; },
                                 [](const TextRecord&) { return RecordType::text; },
                                 [](const ServiceRecord&) { return RecordType::service; }},
                      record);
}

std::string valueText(const ResourceRecord& record) {
    return std::visit(Overloaded{[](const Record& r) { return std::to_string(r.data.size()) + " bytes"; },
                                 [](const HostRecord<IPv4>& r) { return r.ip.presentation(); },
                                 [](const HostRecord<IPv6>& r) { return r.ip.presentation(); },
                                 [](const AliasRecord& r) { return r.canonicalName; },
                                 [](const StartOfAuthorityRecord& r) { return r.mname + " " + r.rname; },
                                 [](const PointerRecord& r) { return r.destination; },
                                 [](const TextRecord& r) {
                                     std::string text;
                                     for (const auto& [key, value] : r.attributes)
                                         text += (text.empty() ? "" : " ") + key + "=" + value;
                                     for (const auto& value : r.values) text += (text.empty() ? "" : " ") + value;
                                     return text;
                                 },
                                 [](const ServiceRecord& r) { return r.server + ":" + std::to_string(r.port); }},
                      record);
}

} // namespace

RecordFields& fieldsOf(ResourceRecord& record) {
    return std::visit([](RecordFields& fields) -> RecordFields& { return fields; }, record);
}
const RecordFields& fieldsOf(const ResourceRecord& record) { return fieldsOf(const_cast<ResourceRecord&>(record)); }

std::string debugDescription(const ResourceRecord& record) {
    const RecordFields& fields = fieldsOf(record);
    return std::string(RecordType::debugDescription(typeOf(record))) + "(" + fields.name + ", " +
           std::to_string(fields.ttl) + ", " + valueText(record) + ")";
}

ResourceRecord readRecord(WireReader& reader) {
    RecordFields fields;
    fields.name = reader.readName();
    const std::uint16_t type = reader.readUInt16();
    const std::uint16_t classField = reader.readUInt16();
    fields.unique = classField & uniqueBit;
    fields.internetClass = classField & ~uniqueBit;
    fields.ttl = reader.readUInt32();

    switch (type) {
    case RecordType::host: return readHost<IPv4>(reader, std::move(fields));
    case RecordType::host6: return readHost<IPv6>(reader, std::move(fields));
    case RecordType::startOfAuthority: return readExactly(reader, readStartOfAuthority, std::move(fields));
    case RecordType::service: return readExactly(reader, readService, std::move(fields));
    case RecordType::text: return readText(reader, std::move(fields));
    // The length of a name is found by reading it, whatever the record announces.
    case RecordType::alias: reader.readUInt16(); return AliasRecord{std::move(fields), reader.readName()};
    case RecordType::pointer: reader.readUInt16(); return PointerRecord{std::move(fields), reader.readName()};
    default: return readAnyOther(reader, std::move(fields), type);
    }
}

void serialize(const ResourceRecord& record, WireWriter& onto) {
    const RecordFields& fields = fieldsOf(record);
    onto.appendName(fields.name);
    onto.write(typeOf(record));
    onto.write(static_cast<std::uint16_t>(fields.internetClass | (fields.unique ? uniqueBit : 0)));
    onto.write(fields.ttl);
    onto.write(std::uint16_t{0});
    const std::size_t start = onto.position();
    std::visit(Overloaded{[&](const Record& r) { onto.write(r.data); },
                          [&]<class Address>(const HostRecord<Address>& r) { onto.write(r.ip.bytes()); },
                          [&](const AliasRecord& r) { onto.appendName(r.canonicalName); },
                          [&](const StartOfAuthorityRecord& r) {
                              onto.appendName(r.mname);
                              onto.appendName(r.rname);
                              for (std::uint32_t number : {r.serial, static_cast<std::uint32_t>(r.refresh),
                                                           static_cast<std::uint32_t>(r.retry),
                                                           static_cast<std::uint32_t>(r.expire), r.minimum})
                                  onto.write(number);
                          },
                          [&](const PointerRecord& r) { onto.appendName(r.destination); },
                          [&](const TextRecord& r) {
                              for (const auto& [key, value] : r.attributes) onto.appendText(key + "=" + value);
                          },
                          [&](const ServiceRecord& r) {
                              for (std::uint16_t number : {r.priority, r.weight, r.port}) onto.write(number);
                              onto.appendName(r.server);
                          }},
               record);
    onto.rewrite(start - 2, static_cast<std::uint16_t>(onto.position() - start));
}

} // namespace kestovane
