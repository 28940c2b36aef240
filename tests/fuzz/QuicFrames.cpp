// sources: src/engine/quic/wire/FrameParser.cpp src/engine/quic/wire/Frames.cpp src/engine/quic/wire/Varint.cpp
// sources: src/engine/quic/wire/Types.cpp src/engine/quic/wire/Errors.cpp src/engine/quic/wire/Logger.cpp
// sources: src/platform/Error.cpp src/platform/Clock.cpp src/platform/Context.cpp src/coding/Text.cpp
// libraries: fmt ssl crypto

#include "engine/quic/wire/FrameParser.h"

using namespace engine::quic;

/// Every frame that is read can be written and described, in the length that it says.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const FrameParser parser({.datagrams = true, .resetStreamAt = true, .ackFrequency = true});
    for (EncryptionLevel level : {EncryptionLevel::Initial, EncryptionLevel::OneRTT}) {
        ByteView payload(data, size);
        while (!payload.empty()) {
            auto frame = parser.Parse(payload, level);
            if (!frame || !*frame) break;
            (void)String(**frame);
            Bytes written;
            if (Append(written, **frame) && Length(**frame) != static_cast<ByteCount>(written.size())) __builtin_trap();
        }
    }
    return 0;
}
