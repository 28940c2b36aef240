#pragma once
// The engine's DNS messages: queries that the filter intercepts, its own answers, and what resolvers return.
// Plain values; any thread.

#include "engine/dns/ResourceRecord.h"
#include "platform/Error.h"

namespace engine::dns {

struct MessageHeader {
    std::uint16_t Identifier = 0;
    bool Response = false;
    std::uint8_t OpCode = 0; // 0 to 15
    bool AuthoritativeAnswer = false;
    bool Truncated = false;
    bool RecursionDesired = false;
    bool RecursionAvailable = false;
    bool AnswerAuthenticated = false;
    bool NonAuthenticatedDataAcceptable = false;
    std::uint8_t ResponseCode = 0; // 0 to 15

    /// What the message announced when it was unpacked. Packing counts for itself.
    std::uint16_t QuestionCount() const { return counts_[0]; }
    std::uint16_t AnswerCount() const { return counts_[1]; }
    std::uint16_t AuthorityCount() const { return counts_[2]; }
    std::uint16_t AdditionalCount() const { return counts_[3]; }

private:
    friend struct Message;
    std::uint16_t counts_[4] = {};
};

struct Question {
    std::string Name;
    std::uint16_t Type = 1;
    std::uint16_t Class = 1;
};

struct Message : MessageHeader {
    std::vector<dns::Question> Question;
    std::vector<ResourceRecord> Answer, Authority, Additional;

    /// Writes the message into `buffer`, whose size is the limit, and returns the part written. Names are
    /// written in lower case. Records that do not fit are left out, which marks the written message as truncated
    /// unless they are additional ones; questions that do not fit fail.
    platform::Result<platform::ByteView> Pack(std::span<std::uint8_t> buffer) const;

    /// Replaces this message by the one in `bytes`. After a failure it holds the sections before the bad one.
    platform::Result<> Unpack(platform::ByteView bytes);

    /// Announces the size of answers that the sender can take, in the first OPT record, or in a new one.
    void setOptUDPSize(std::uint16_t size);
};

/// The name as the codec writes it. Only ASCII letters have a case in DNS: other bytes tell names apart.
std::string lowerCased(std::string_view name);

/// An answer to `request` without records: its identifier, operation code and first question, and for a
/// standard query its wishes.
Message NewResponse(const Message& request);

} // namespace engine::dns
