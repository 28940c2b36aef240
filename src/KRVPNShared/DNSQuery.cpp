/*
 * Acts as a small DNS client: it builds one question, puts it to the servers in turn and cuts the
 * wanted records out of the reply. `queryRecords` makes the message once, so its id is the same
 * for each server and for both protocols. `exchange` returns a reply that matches that id, and
 * `recordsIn` walks through it after the return code has been judged.
 */
#include "KRVPNShared/DNSQuery.h"

#include "coding/DNSHeader.h"
#include "coding/DomainName.h"
#include "platform/MessageSocket.h"
#include "platform/Random.h"

namespace kestovane {

namespace DNSHeader = coding::DNSHeader;
using namespace std::chrono_literals;
using coding::ByteReader;
using platform::Bytes;
using platform::ByteView;
using platform::Context;
using platform::fail;
using platform::MessageSocket;
using platform::Result;

namespace {

constexpr std::uint8_t longestLabel = 63;
constexpr std::uint16_t internetClass = 1;

enum ReturnCode { noError = 0, noSuchDomain = 3 };

// Only the first four words of the header. The members are initialised in the order of their
// declaration, which must therefore stay the order on the wire. The reader is a copy, so the
// caller's position does not move.
struct Header {
    std::uint16_t id, flags, questions, answers;
    explicit Header(ByteReader reader)
        : id(reader.read<std::uint16_t>()), flags(reader.read<std::uint16_t>()),
          questions(reader.read<std::uint16_t>()), answers(reader.read<std::uint16_t>()) {}
    // The code is in the lowest four bits: flags of 0x8183 give 3, `noSuchDomain`.
    int returnCode() const { return flags & 15; }
};

Result<Bytes> makeQuery(std::string_view domain, std::uint16_t type) {
    // "example.com." and "example.com" ask the same question.
    if (domain.ends_with('.')) domain.remove_suffix(1);
    std::uint8_t id[2];
    if (auto filled = platform::fillRandom(id); !filled) return fail(filled.error());

    // Room for the longest name, and 4 bytes for type and class; cut to the written length at the
    // end.
    Bytes query(DNSHeader::size + coding::DomainName::longest + 4);
    coding::ByteWriter writer(query);
    writer.write(id);
    // After the id come the flags, then the counts: one question and nothing in the three other
    // sections.
    for (std::uint16_t word : {std::uint16_t{DNSHeader::recursionDesired}, std::uint16_t{1}, std::uint16_t{0},
                               std::uint16_t{0}, std::uint16_t{0}})
        writer.write(word);
    if (!coding::DomainNameWriter().write(writer, domain, domain, longestLabel)) return fail("not a domain name");
    writer.write(type);
    writer.write(internetClass);
    query.resize(writer.position());
    return query;
}

/// The server's reply, over TCP when it was too long for a datagram.
Result<Bytes> exchange(const platform::SocketAddress& server, const Bytes& query, const Context& context,
                       const platform::DialOptions& options) {
    // The most that a 16-bit length can state, so a reply fits over either protocol.
    Bytes buffer(65'535);
    for (auto protocol : {MessageSocket::Protocol::udp, MessageSocket::Protocol::tcp}) {
        auto socket = MessageSocket::dial(protocol, server, options, context);
        if (!socket) return fail(socket.error());
        if (auto sent = socket->write(query); !sent) return fail(sent.error());
        std::size_t length = 0;
        Header header{ByteReader({})};
        // Skips messages that are too short, carry another id or are no response, such as a late
        // reply to an earlier question. There is no limit on their number: the loop ends with a
        // match or when a read fails.
        do {
            auto read = socket->read(buffer);
            if (!read) return fail(read.error());
            length = *read;
            header = Header(ByteReader(ByteView(buffer).first(length)));
        } while (length < DNSHeader::size || header.id != Header(ByteReader(query)).id ||
                 !(header.flags & DNSHeader::response));
        // Goes on to TCP with the same question. Over TCP the flag is not looked at, and the reply
        // is taken as it is.
        if (protocol == MessageSocket::Protocol::udp && header.flags & DNSHeader::truncated) continue;
        buffer.resize(length);
        break;
    }
    return buffer;
}

std::vector<Bytes> recordsIn(ByteView reply, std::uint16_t type) {
    const Header header{ByteReader(reply)};
    ByteReader reader(reply, DNSHeader::size);
    // The name itself is not needed, but it must be read to find where it ends. A bad one fails
    // the reader, which stops both loops.
    auto skipName = [&] {
        if (!coding::DomainName::read(reader, {.longestLabel = longestLabel, .pointersLeadBack = false})) reader.fail();
    };
    // The check of the reader keeps a short reply that claims 65,535 questions from running
    // through them all.
    for (int i = 0; i < header.questions && !reader.failed(); ++i) {
        skipName();
        reader.take(4);
    }
    std::vector<Bytes> records;
    for (int i = 0; i < header.answers; ++i) {
        skipName();
        const auto recordType = reader.read<std::uint16_t>();
        reader.take(6); // class and time to live
        const ByteView data = reader.take(reader.read<std::uint16_t>());
        // Tested before the data is used: a record that is cut off is left out, while those before
        // it remain.
        if (reader.failed()) break;
        // An answer may mix types, such as an alias ahead of its addresses. The bytes are copied
        // because `reply` is only a view of the caller's buffer.
        if (recordType == type) records.emplace_back(data.begin(), data.end());
    }
    return records;
}

} // namespace

Result<std::vector<Bytes>> queryRecords(const std::vector<platform::SocketAddress>& servers, const std::string& domain,
                                        std::uint16_t type, const Context& context,
                                        const platform::DialOptions& options) {
    const Result<Bytes> query = makeQuery(domain, type);
    if (!query) return fail("Unknown server error");
    for (const auto& server : servers) {
        // The 2 seconds cover the datagram and a possible second try over TCP together; the next
        // server gets a new 2 seconds.
        const auto reply = exchange(server, *query, context.withTimeout(2s), options);
        if (!reply) continue;
        const int code = Header(ByteReader(*reply)).returnCode();
        // Final even without a matching record, as is an unknown domain below. The next server is
        // asked only after a failed exchange or another code.
        if (code == noError) return recordsIn(*reply, type);
        if (code == noSuchDomain) return fail("Unknown host");
        // The server can't or won't say: another one may.
    }
    return fail("Host name lookup failure");
}

} // namespace kestovane
