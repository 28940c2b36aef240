#pragma once
// The byte forms that messages and records share. Only for the files of this folder.

#include "coding/DomainName.h"
#include "engine/dns/ResourceRecord.h"

namespace engine::dns {

inline constexpr coding::DomainName::Rules nameRules = {.longestLabel = 63, .pointersLeadBack = false};

class WireReader : public coding::MessageReader<const char*> {
public:
    using MessageReader::MessageReader;
    std::string unpackName();
};

class WireWriter : public coding::MessageWriter<const char*> {
public:
    using MessageWriter::MessageWriter;
    void packName(std::string_view name);
    /// Also forgets the names written since.
    void rewind(std::size_t position);

private:
    coding::DomainNameWriter names_;
};

ResourceRecord unpackRecord(WireReader&);
void packRecord(const ResourceRecord&, WireWriter&);

} // namespace engine::dns
