/*
 * Steps through a ClientHello by its length fields and notes where the host name and the
 * encrypted_client_hello extension lie, counted from the message's first byte. Lengths that don't
 * add up end in ErrUnexpectedEOF, which CryptoStream takes as a sign to wait for more bytes; other
 * errors make its write fail.
 */
#include "engine/quic/streams/ClientHello.h"

#include "engine/quic/wire/Varint.h"

namespace engine::quic {

namespace {

constexpr std::uint64_t clientHello = 1;
constexpr std::uint64_t serverNameExtension = 0;
constexpr std::uint64_t encryptedClientHelloExtension = 0xfe0d;
constexpr std::uint64_t hostNameType = 0;

/// Finds the first host name of a server_name extension's value, which begins at `offset` of the message.
Result<> findHostName(ByteView value, ByteCount offset, ClientHelloPositions& found) {
    Reader reader(value);
    // The list's length leaves out its own two bytes but must fill the rest exactly: a 16-byte
    // value has to say 14.
    if (reader.integer(2) + 2 != value.size()) return fail(ErrUnexpectedEOF);
    while (reader.remaining() >= 3) {
        const bool isHostName = reader.integer(1) == hostNameType;
        const std::uint64_t length = reader.integer(2);
        const auto start = static_cast<ByteCount>(reader.consumed());
        reader.bytes(length);
        if (reader.error()) return fail(ErrUnexpectedEOF);
        if (!isHostName) continue;
        found.sni = offset + start;
        found.sniLength = static_cast<ByteCount>(length);
        return {};
    }
    return {};
}

} // namespace

Result<ClientHelloPositions> findSNIAndECH(ByteView message) {
    if (message.size() < 4) return fail(ErrUnexpectedEOF);
    Reader reader(message);
    if (reader.integer(1) != clientHello) return fail("not a ClientHello");
    // The three-byte length doesn't count the four bytes of type and length before the body, so a
    // message of 300 bytes must say 296.
    if (reader.integer(3) + 4 != message.size()) return fail(ErrUnexpectedEOF);
    reader.bytes(2 + 32);           // version and random
    reader.bytes(reader.integer(1)); // session ID
    reader.bytes(reader.integer(2)); // cipher suites
    reader.bytes(reader.integer(1)); // compression methods
    const std::uint64_t extensionsLength = reader.integer(2);
    const std::size_t extensionsStart = reader.consumed();
    Reader extensions(reader.bytes(extensionsLength));
    if (reader.error()) return fail(ErrUnexpectedEOF);

    ClientHelloPositions found;
    bool sawServerName = false;
    // An extension takes at least four bytes, two of type and two of length. The walk stops early
    // once both positions are known.
    while (extensions.remaining() >= 4 && (found.sni < 0 || found.ech < 0)) {
        const auto start = static_cast<ByteCount>(extensionsStart + extensions.consumed());
        const std::uint64_t type = extensions.integer(2);
        const ByteView value = extensions.bytes(extensions.integer(2));
        if (extensions.error()) return fail(ErrUnexpectedEOF);
        if (type == serverNameExtension) {
            if (sawServerName) return fail("multiple SNI extensions");
            // A flag of its own is needed because an extension without a host name leaves
            // found.sni at -1.
            sawServerName = true;
            // The value begins behind the type and the length, four bytes after the extension's
            // start.
            if (auto walked = findHostName(value, start + 4, found); !walked) return fail(walked.error());
        } else if (type == encryptedClientHelloExtension) {
            if (found.ech >= 0) return fail("multiple ECH extensions");
            found.ech = start;
        }
    }
    return found;
}

} // namespace engine::quic
