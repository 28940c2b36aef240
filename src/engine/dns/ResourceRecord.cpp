#include "engine/dns/ResourceRecord.h"

#include "engine/dns/Wire.h"
#include "platform/Overloaded.h"

#include <algorithm>
#include <array>

namespace engine::dns {

using platform::Bytes;
using platform::ByteView;

namespace {

struct KindTexts {
    const char* underflow;
    const char* overflow;
};
#define KIND_TEXTS(name)                                                                                               \
    KindTexts { "underflow while unpacking " name, "overflow while packing " name }
// In the order of the variant.
constexpr auto kindTexts =
    std::to_array({KIND_TEXTS("A record"), KIND_TEXTS("NS record"), KIND_TEXTS("CNAME record"),
                   KIND_TEXTS("SOA record"), KIND_TEXTS("PTR record"), KIND_TEXTS("TXT record"),
                   KIND_TEXTS("AAAA record"), KIND_TEXTS("OPT record"), KIND_TEXTS("UnknownGenericRecord")});
static_assert(kindTexts.size() == std::variant_size_v<ResourceRecord>);

/// An empty record of the kind that has this type code.
template <std::size_t index = 0>
ResourceRecord recordOfType(std::uint16_t type) {
    using Kind = std::variant_alternative_t<index, ResourceRecord>;
    if constexpr (std::is_same_v<Kind, UnknownGenericRecord>) {
        return Kind{};
    } else {
        return type == Kind::typeCode ? ResourceRecord(Kind{}) : recordOfType<index + 1>(type);
    }
}

constexpr std::array<std::uint8_t, 12> mappedPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

Bytes copyOf(ByteView bytes) { return {bytes.begin(), bytes.end()}; }

/// Data that is kept as bytes, but holds names: how many, and what stands before them.
struct NamesInData {
    std::uint16_t type;
    std::size_t bytesBefore;
    int names;
};
constexpr NamesInData namesInData[] = {
    {15 /* MX */, 2, 1}, {17 /* RP */, 0, 2}, {18 /* AFSDB */, 2, 1}, {33 /* SRV */, 6, 1}};

/// The next `length` bytes. Names in them are written out: their pointers hold in this message only, and the record
/// may leave in another one.
Bytes takeData(WireReader& reader, std::uint16_t type, std::uint16_t length) {
    coding::ByteReader walk = reader;
    const Bytes asItStands = copyOf(reader.take(length));
    const auto* kind = std::ranges::find(namesInData, type, &NamesInData::type);
    if (kind == std::end(namesInData)) return asItStands;

    Bytes data = copyOf(walk.take(kind->bytesBefore));
    for (int i = 0; i < kind->names; ++i) {
        const auto name = coding::DomainName::read(walk, nameRules);
        if (!name) return asItStands;
        name->forEachLabel([&](ByteView label, bool) {
            data.push_back(static_cast<std::uint8_t>(label.size()));
            data.insert(data.end(), label.begin(), label.end());
        });
        data.push_back(0);
    }
    return walk.position() == reader.position() ? data : asItStands;
}

} // namespace

ResourceRecord unpackRecord(WireReader& reader) {
    ResourceRecordHeader header;
    header.Name = reader.unpackName();
    reader.need(10, "buffer underflow while unpacking resource record's header");
    header.recordType_ = reader.read<std::uint16_t>();
    header.Class = reader.read<std::uint16_t>();
    header.TimeToLive = reader.read<std::uint32_t>();
    header.dataLength_ = reader.read<std::uint16_t>();

    const std::uint16_t length = header.dataLength_;
    ResourceRecord record = recordOfType(header.recordType_);
    reader.need(length, kindTexts[record.index()].underflow);

    // The next record follows what was read of the data, not what was announced.
    std::visit(platform::Overloaded{
                   [&](A& a) {
                       if (length != 4) reader.fail("unknown address format for unpacking A record");
                       a.IPv4 = copyOf(reader.take(length));
                   },
                   [&](AAAA& aaaa) {
                       if (length != 16) reader.fail("unknown address format for unpacking AAAA record");
                       aaaa.IPv6 = copyOf(reader.take(length));
                   },
                   [&](SOA& soa) {
                       soa.MName = reader.unpackName();
                       soa.RName = reader.unpackName();
                       reader.need(20, kindTexts[record.index()].underflow);
                       for (auto* number : {&soa.Serial, &soa.Refresh, &soa.Retry, &soa.Expire, &soa.Minimum})
                           *number = reader.read<std::uint32_t>();
                   },
                   [&](TXT& txt) {
                       coding::ByteReader texts(reader.take(length));
                       while (texts.remaining() > 0)
                           txt.Text.emplace_back(platform::textOf(texts.take(texts.read<std::uint8_t>())));
                       if (texts.failed()) reader.fail("invalid TXT entry");
                   },
                   [&](OPT&) { reader.take(length); },
                   [&](UnknownGenericRecord& unknown) { unknown.Data = takeData(reader, header.recordType_, length); },
                   [&](auto& named) { named.Name = reader.unpackName(); },
               },
               record);
    std::visit([&](auto& kind) { kind.Header = std::move(header); }, record);
    return record;
}

void packRecord(const ResourceRecord& record, WireWriter& writer) {
    const ResourceRecordHeader& header = GetHeader(record);
    const char* overflow = kindTexts[record.index()].overflow;
    writer.packName(header.Name);
    writer.need(10, "buffer overflow while packing resource records");
    writer.write(std::visit(platform::Overloaded{[](const UnknownGenericRecord& r) { return r.Header.recordType_; },
                                                 []<class Kind>(const Kind&) { return Kind::typeCode; }},
                            record));
    writer.write(header.Class);
    writer.write(header.TimeToLive);
    writer.write(std::uint16_t{0});
    const std::size_t start = writer.position();

    std::visit(platform::Overloaded{
                   [&](const A& a) {
                       ByteView address = a.IPv4;
                       if (address.size() == 16 && std::ranges::equal(address.first(12), mappedPrefix))
                           address = address.subspan(12);
                       writer.need(4, overflow);
                       if (address.size() != 4) writer.fail("unknown address format for packing A record");
                       writer.write(address);
                   },
                   [&](const AAAA& aaaa) {
                       writer.need(16, overflow);
                       if (aaaa.IPv6.size() == 4)
                           writer.write(mappedPrefix);
                       else if (aaaa.IPv6.size() != 16)
                           writer.fail("unknown address format for packing AAAA record");
                       writer.write(aaaa.IPv6);
                   },
                   [&](const SOA& soa) {
                       writer.packName(soa.MName);
                       writer.packName(soa.RName);
                       writer.need(20, overflow);
                       for (std::uint32_t number : {soa.Serial, soa.Refresh, soa.Retry, soa.Expire, soa.Minimum})
                           writer.write(number);
                   },
                   [&](const TXT& txt) {
                       for (const std::string& text : txt.Text) {
                           if (text.size() > 255) writer.fail("TXT entry is too long");
                           writer.need(1 + text.size(), overflow);
                           writer.write(static_cast<std::uint8_t>(text.size()));
                           writer.write(platform::bytesOf(text));
                       }
                   },
                   [](const OPT&) {},
                   [&](const UnknownGenericRecord& unknown) {
                       writer.need(unknown.Data.size(), overflow);
                       writer.write(unknown.Data);
                   },
                   [&](const auto& named) { writer.packName(named.Name); },
               },
               record);
    // Where it found no room for a length, the record before it ends here.
    if (!writer.failure()) writer.rewrite(start - 2, static_cast<std::uint16_t>(writer.position() - start));
}

} // namespace engine::dns
