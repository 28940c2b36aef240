/*
 * Builds the bytes of Retry and Version Negotiation packets, so that a test can act as the server
 * before any keys exist.
 */
#pragma once
// A server's packets without protection, which come before all others.

#include "Hex.h"
#include "Link.h"

namespace engine::quic {

inline Bytes retry(const ScriptedServer& server, const ConnectionID& source, const std::string& token) {
    ExtendedHeader header;
    header.Type = PacketType::Retry;
    header.Version = Version::V1;
    header.SrcConnectionID = source;
    header.Token.assign(token.begin(), token.end());
    header.PacketNumberLen = 1;
    Bytes packet;
    EXPECT_TRUE(header.Append(packet));
    // The tag also covers the destination ID the client chose first, and must be computed before
    // it is appended to the bytes it covers.
    const auto tag = GetRetryIntegrityTag(packet, server.originalDestConnID(), Version::V1);
    append(packet, tag);
    return packet;
}

inline Bytes versionNegotiation(const ConnectionID& destination, const ConnectionID& source,
                                std::vector<Version> versions) {
    // Version zero marks the packet as Version Negotiation.
    Bytes packet = hex("c0 00000000");
    for (const ConnectionID* id : {&destination, &source}) {
        packet.push_back(std::uint8_t(id->Len()));
        append(packet, id->Bytes());
    }
    for (Version version : versions) appendBigEndian(packet, std::uint32_t(version), 4);
    return packet;
}

} // namespace engine::quic
