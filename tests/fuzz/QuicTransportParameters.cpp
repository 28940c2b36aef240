// sources: src/engine/quic/wire/TransportParameters.cpp src/engine/quic/wire/Varint.cpp src/engine/quic/wire/Types.cpp
// sources: src/engine/quic/wire/Errors.cpp src/platform/Error.cpp src/platform/Clock.cpp src/platform/Context.cpp
// sources: src/platform/Random.cpp src/coding/Text.cpp
// libraries: fmt ssl crypto

#include "engine/quic/wire/TransportParameters.h"

using namespace engine::quic;

/// What is written reads the same. The first reading may round: durations saturate.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    for (Perspective sender : {Perspective::Server, Perspective::Client}) {
        auto read = TransportParameters::Unmarshal({data, size}, sender);
        std::string texts[2];
        for (std::string& text : texts) {
            if (!read) break;
            read = TransportParameters::Unmarshal(*read->Marshal(sender), sender);
            if (!read) __builtin_trap();
            text = read->String();
        }
        if (texts[0] != texts[1]) __builtin_trap();
    }
    (void)TransportParameters::UnmarshalFromSessionTicket({data, size});
    return 0;
}
