#include "PacketTunnel_Tellun/dns/Message.h"

#include "PacketTunnel_Tellun/dns/Vocabulary.h"
#include "PacketTunnel_Tellun/dns/Wire.h"
#include "coding/DNSHeader.h"

#include <memory>

namespace kestovane {

namespace DNSHeader = coding::DNSHeader;
using DNSHeader::Flag;
using platform::Bytes;
using platform::ByteView;
using platform::Result;

namespace {

std::unexpected<platform::Error> fail(DecodeError error) {
    return platform::fail(platform::Error::with(error, std::string(coding::caseName(error))));
}

Question readQuestion(WireReader& reader) {
    Question question;
    question.name = reader.readName();
    reader.need(4, DecodeError::invalidQuestion);
    question.type = reader.readUInt16();
    const std::uint16_t classField = reader.readUInt16();
    question.unique = classField & 0x8000;
    question.internetClass = classField & 0x7FFF;
    return question;
}

/// `count` comes from the message, so nothing is reserved by it.
template <class Element>
void readList(WireReader& reader, std::uint16_t count, Element (*read)(WireReader&), std::vector<Element>& list) {
    while (count-- > 0 && !reader.failure()) list.push_back(read(reader));
}

std::string debugDescription(const Question& question) {
    return std::string(RecordType::debugDescription(question.type)) + "(" + question.name + ")";
}

template <class Element>
std::string listText(const std::vector<Element>& list) {
    std::string text;
    for (const Element& element : list) text += (text.empty() ? "" : ", ") + debugDescription(element);
    return "[" + text + "]";
}

} // namespace

Result<Bytes> Message::serialize() const {
    // Not zeroed: most messages take some 30 bytes of it.
    auto buffer = std::make_unique_for_overwrite<std::uint8_t[]>(DNSHeader::longestMessage);
    WireWriter writer({buffer.get(), DNSHeader::longestMessage});

    writer.write(id);
    writer.write(static_cast<std::uint16_t>(
        (type == MessageType::response ? Flag::response : 0) | operationCode << DNSHeader::operationCodeShift |
        (authoritativeAnswer ? Flag::authoritativeAnswer : 0) | (truncation ? Flag::truncated : 0) |
        (recursionDesired ? Flag::recursionDesired : 0) | (recursionAvailable ? Flag::recursionAvailable : 0) |
        returnCode));
    for (std::size_t count : {questions.size(), answers.size(), authorities.size(), additional.size()})
        writer.write(static_cast<std::uint16_t>(count)); // too many for 16 bits are too many for the buffer

    for (const Question& question : questions) {
        writer.appendName(question.name);
        writer.write(question.type);
        writer.write(question.internetClass);
    }
    for (const auto* records : {&answers, &authorities, &additional})
        for (const ResourceRecord& record : *records) kestovane::serialize(record, writer);

    if (writer.failure()) return platform::fail(*writer.failure());
    if (writer.failed()) return platform::fail("message too long");
    return Bytes(writer.written().begin(), writer.written().end());
}

Result<Bytes> Message::serializeTCP() const {
    Result<Bytes> message = serialize();
    if (message) {
        const std::size_t size = message->size();
        message->insert(message->begin(), {static_cast<std::uint8_t>(size >> 8), static_cast<std::uint8_t>(size)});
    }
    return message;
}

Result<Message> Message::deserialize(ByteView bytes) {
    WireReader reader(bytes);
    reader.need(DNSHeader::size, DecodeError::invalidMessageSize);
    Message message;
    message.id = reader.readUInt16();
    const std::uint16_t flags = reader.readUInt16();
    message.type = flags & Flag::response ? MessageType::response : MessageType::query;
    message.operationCode = flags >> DNSHeader::operationCodeShift & 15;
    message.authoritativeAnswer = flags & Flag::authoritativeAnswer;
    message.truncation = flags & Flag::truncated;
    message.recursionDesired = flags & Flag::recursionDesired;
    message.recursionAvailable = flags & Flag::recursionAvailable;
    message.returnCode = flags & 15;

    const std::uint16_t counts[] = {reader.readUInt16(), reader.readUInt16(), reader.readUInt16(), reader.readUInt16()};
    readList(reader, counts[0], readQuestion, message.questions);
    readList(reader, counts[1], readRecord, message.answers);
    readList(reader, counts[2], readRecord, message.authorities);
    readList(reader, counts[3], readRecord, message.additional);
    if (reader.failure()) return fail(*reader.failure());
    return message;
}

Result<Message> Message::deserializeTCP(ByteView bytes) {
    WireReader reader(bytes);
    reader.need(2, DecodeError::invalidMessageSize);
    const std::uint16_t length = reader.readUInt16();
    reader.need(length, DecodeError::invalidMessageSize);
    if (reader.failure()) return fail(*reader.failure());
    return deserialize(reader.take(length));
}

std::string Message::debugDescription() const {
    auto flag = [](bool value) { return value ? "true" : "false"; };
    std::string text = type == MessageType::response ? "DNS Response(id: " : "DNS Request(id: ";
    text += std::to_string(id);
    if (type == MessageType::response) text += ", returnCode: " + std::to_string(returnCode);
    text += std::string(", authoritativeAnswer: ") + flag(authoritativeAnswer) + ", truncation: " + flag(truncation) +
            ", recursionDesired: " + flag(recursionDesired) + ", recursionAvailable: " + flag(recursionAvailable) +
            ", questions: " + listText(questions) + ", answers: " + listText(answers) +
            ", authorities: " + listText(authorities) + ", additional: " + listText(additional) + ")";
    return text;
}

} // namespace kestovane
