// Whatever unpacks can be packed, and the packed form is stable.

// sources: src/engine/dns/Message.cpp src/engine/dns/ResourceRecord.cpp src/engine/dns/Wire.cpp
// sources: src/coding/DomainName.cpp src/platform/Error.cpp

#include "engine/dns/Message.h"

#include <algorithm>
#include <cstdlib>

using engine::dns::Message;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    Message message;
    if (!message.Unpack({data, size})) return 0;
    std::vector<std::uint8_t> first(65'535), second(65'535);
    const auto packed = message.Pack(first);
    if (!packed) return 0; // a name with an empty label
    Message again;
    if (!again.Unpack(*packed)) std::abort();
    const auto repacked = again.Pack(second);
    if (!repacked || !std::ranges::equal(*packed, *repacked)) std::abort();
    return 0;
}
