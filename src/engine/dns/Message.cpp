#include "engine/dns/Message.h"

#include "coding/DNSHeader.h"
#include "engine/dns/Wire.h"

namespace engine::dns {

using namespace coding::DNSHeader;
using platform::ByteView;
using platform::Result;

namespace {

std::uint16_t flagsOf(const MessageHeader& header) {
    auto bit = [](bool set, Flag flag) { return set ? flag : 0; };
    return static_cast<std::uint16_t>(
        bit(header.Response, response) | (header.OpCode & 15) << operationCodeShift |
        bit(header.AuthoritativeAnswer, authoritativeAnswer) | bit(header.Truncated, truncated) |
        bit(header.RecursionDesired, recursionDesired) | bit(header.RecursionAvailable, recursionAvailable) |
        bit(header.AnswerAuthenticated, answerAuthenticated) |
        bit(header.NonAuthenticatedDataAcceptable, nonAuthenticatedDataAcceptable) | (header.ResponseCode & 15));
}

void packQuestion(const Question& question, WireWriter& writer) {
    writer.packName(question.Name);
    writer.need(4, "buffer overflow while packing questions");
    writer.write(question.Type);
    writer.write(question.Class);
}

Question unpackQuestion(WireReader& reader) {
    Question question;
    question.Name = reader.unpackName();
    reader.need(4, "buffer underflow while unpacking questions");
    question.Type = reader.read<std::uint16_t>();
    question.Class = reader.read<std::uint16_t>();
    return question;
}

/// Writes elements up to the first that fails, and returns how many.
template <class Element>
std::size_t packSection(const std::vector<Element>& section, void (*pack)(const Element&, WireWriter&),
                        WireWriter& writer) {
    for (std::size_t i = 0; i < section.size(); ++i) {
        const std::size_t start = writer.position();
        pack(section[i], writer);
        if (writer.failure()) {
            writer.rewind(start);
            return i;
        }
    }
    return section.size();
}

/// `count` comes from the message, so nothing is reserved by it.
template <class Element>
void unpackSection(std::vector<Element>& section, std::uint16_t count, Element (*unpack)(WireReader&),
                   WireReader& reader) {
    while (count-- > 0 && !reader.failure()) section.push_back(unpack(reader));
    if (reader.failure()) section.clear();
}

} // namespace

Result<ByteView> Message::Pack(std::span<std::uint8_t> buffer) const {
    WireWriter writer(buffer.first(std::min(buffer.size(), longestMessage)));
    if (buffer.size() < coding::DNSHeader::size) return platform::fail("buffer overflow while packing message header");
    writer.write(Identifier);
    for (std::size_t i = 2; i < coding::DNSHeader::size; i += 2) writer.write(std::uint16_t{0});

    const std::size_t questions = packSection(Question, packQuestion, writer);
    if (questions < Question.size()) return platform::fail("no room to pack message");
    const std::size_t answers = packSection(Answer, packRecord, writer);
    const std::size_t authorities = packSection(Authority, packRecord, writer);
    const std::size_t additionals = packSection(Additional, packRecord, writer);

    const bool cut = answers < Answer.size() || authorities < Authority.size();
    std::size_t place = 2;
    for (std::size_t word :
         {std::size_t(flagsOf(*this) | (cut ? truncated : 0)), questions, answers, authorities, additionals}) {
        writer.rewrite(place, static_cast<std::uint16_t>(word));
        place += 2;
    }
    return writer.written();
}

Result<> Message::Unpack(ByteView bytes) {
    *this = {};
    WireReader reader(bytes);
    reader.need(coding::DNSHeader::size, "buffer underflow while unpacking message header");
    Identifier = reader.read<std::uint16_t>();
    const std::uint16_t flags = reader.read<std::uint16_t>();
    Response = flags & response;
    OpCode = flags >> operationCodeShift & 15;
    AuthoritativeAnswer = flags & authoritativeAnswer;
    Truncated = flags & truncated;
    RecursionDesired = flags & recursionDesired;
    RecursionAvailable = flags & recursionAvailable;
    AnswerAuthenticated = flags & answerAuthenticated;
    NonAuthenticatedDataAcceptable = flags & nonAuthenticatedDataAcceptable;
    ResponseCode = flags & 15;
    for (std::uint16_t& count : counts_) count = reader.read<std::uint16_t>();

    unpackSection(Question, counts_[0], unpackQuestion, reader);
    unpackSection(Answer, counts_[1], unpackRecord, reader);
    unpackSection(Authority, counts_[2], unpackRecord, reader);
    unpackSection(Additional, counts_[3], unpackRecord, reader);
    if (reader.failure()) return platform::fail(*reader.failure());
    return {};
}

void Message::setOptUDPSize(std::uint16_t size) {
    for (ResourceRecord& record : Additional) {
        if (OPT* opt = std::get_if<OPT>(&record)) return opt->SetUDPSize(size);
    }
    Additional.push_back(OPT{{"", size, 0}});
}

std::string lowerCased(std::string_view name) {
    std::string lower(name);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lower;
}

Message NewResponse(const Message& request) {
    Message response;
    response.Identifier = request.Identifier;
    response.Response = true;
    response.OpCode = request.OpCode;
    if (request.OpCode == 0) {
        response.RecursionDesired = request.RecursionDesired;
        response.NonAuthenticatedDataAcceptable = request.NonAuthenticatedDataAcceptable;
    }
    if (!request.Question.empty()) response.Question = {request.Question.front()};
    return response;
}

} // namespace engine::dns
