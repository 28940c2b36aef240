#pragma once
// DNS messages for queries through the tunnel: a value, its bytes, and back. Any thread.

#include "PacketTunnel_Tellun/dns/ResourceRecord.h"
#include "coding/Enum.h"
#include "platform/Error.h"

namespace kestovane {

enum class MessageType { query, response };

struct Question {
    std::string name; // dotted; with a final dot when it was read
    std::uint16_t type = 1;
    bool unique = false; // the top bit of the class; read, never written
    std::uint16_t internetClass = 1;
};

/// Why bytes are no message; the detail of the Error that `deserialize` returns.
CODING_ENUM_NAMES(DecodeError, invalidMessageSize, invalidLabelSize, invalidLabelOffset, unicodeDecodingError,
                  invalidIntegerSize, invalidIPAddress, invalidDataSize, invalidQuestion)

struct Message {
    std::uint16_t id = 0;
    MessageType type = MessageType::query;
    std::uint8_t operationCode = 0; // 0 to 15
    bool authoritativeAnswer = false;
    bool truncation = false;
    bool recursionDesired = false;
    bool recursionAvailable = false;
    std::uint8_t returnCode = 0; // 0 to 15
    std::vector<Question> questions{};
    std::vector<ResourceRecord> answers{}, authorities{}, additional{};

    /// Fails when the message would pass 65,535 bytes, or a name or text does not fit its place.
    platform::Result<platform::Bytes> serialize() const;
    /// The same behind its length in two bytes, for streams.
    platform::Result<platform::Bytes> serializeTCP() const;

    /// Bytes after the last record are ignored.
    static platform::Result<Message> deserialize(platform::ByteView);
    /// Bytes after the announced length are ignored.
    static platform::Result<Message> deserializeTCP(platform::ByteView);

    std::string debugDescription() const;
};

} // namespace kestovane
