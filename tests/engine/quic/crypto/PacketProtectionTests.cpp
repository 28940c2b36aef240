/*
 * Checks packet protection against known answers for both QUIC versions, then forged packets,
 * shortened packet numbers and key updates. seal() goes through a packer's steps, payload first
 * and header after it, and so gives bytes to compare with the vectors. Ends joins two
 * UpdatableAEADs whose read and write secrets mirror each other. Its send() and receive() are
 * separate, so a test can hold packets back, lose them or deliver them late, with a time of its
 * choice.
 */
#include "Hex.h"
#include "engine/quic/crypto/ProtectionVectors.h"
#include "engine/quic/crypto/UpdatableAEAD.h"

#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

// The Initial keys and the Retry tag depend on this ID, so the known answers hold for it alone.
const ConnectionID destination(hex("8394c8f03e515708"));

/// Seals `packet` as a packer does; its number's length is in the unprotected first byte.
Bytes seal(Sealer& sealer, const vectors::Packet& packet) {
    Bytes header = hex(packet.header), datagram = header;
    const Bytes payload = hex(packet.payload);
    datagram.insert(datagram.end(), payload.begin(), payload.end());
    // Fills the payload up to its padded length with zeros, which are PADDING frames, and leaves
    // room for the tag.
    datagram.resize(header.size() + packet.paddedLength + aeadOverhead);
    sealer.Seal(MutableBytes(datagram).subspan(header.size()), packet.number, header);
    // The low two bits hold the length less one: 3 means a number of 4 bytes, and these are the
    // last of the header.
    const std::size_t numberLength = (header[0] & 3) + 1u, numberStart = header.size() - numberLength;
    // Has to follow Seal, as the sample is taken from the ciphertext. It starts 4 bytes after the
    // number's start however long the number is, because a receiver does not know that length yet.
    sealer.EncryptHeader(ByteView(datagram).subspan(numberStart + 4, 16), datagram[0],
                         MutableBytes(datagram).subspan(numberStart, numberLength));
    return datagram;
}

/// Two ends with each other's keys.
struct Ends {
    RTTStats rtt;
    UpdatableAEAD client{rtt, Logger(), Version::V1}, server{rtt, Logger(), Version::V1};
    // The client counts in the second element, the server in the first.
    PacketNumber next[2] = {0, 0};

    explicit Ends(std::uint16_t suiteID) {
        const CipherSuite& suite = getCipherSuite(suiteID);
        // A secret is as long as the suite's hash. The two directions differ, so a mix-up of read
        // and write keys makes packets fail to open.
        const Bytes up(suite.hashLen, 1), down(suite.hashLen, 2);
        client.SetWriteKey(suite, up);
        server.SetReadKey(suite, up);
        server.SetWriteKey(suite, down);
        client.SetReadKey(suite, down);
    }

    struct Sent {
        PacketNumber number;
        KeyPhaseBit phase;
        Bytes payload;
    };
    Sent send(UpdatableAEAD& from) {
        // Braces evaluate from left to right: the number is taken and the phase asked before Seal
        // runs. The receiver chooses its keys by that phase.
        Sent sent{next[&from == &client]++, from.KeyPhase(), Bytes(1 + aeadOverhead, 7)};
        from.Seal(sent.payload, sent.number, {});
        return sent;
    }
    /// "" when the packet opens, else the error.
    std::string receive(UpdatableAEAD& at, Sent sent, Time now = Time(1h)) {
        auto plaintext = at.Open(sent.payload, now, sent.number, sent.phase, {});
        if (!plaintext) return plaintext.error().text();
        return plaintext->size() == 1 && plaintext->front() == 7 ? "" : "wrong plaintext";
    }
};

} // namespace

TEST(PacketProtectionTest, KnownAnswersOfBothVersions) {
    for (const vectors::Version& known : {vectors::v1, vectors::v2}) {
        const Version version = Version(known.version);
        SCOPED_TRACE(String(version));
        LongHeaderKeys client = NewInitialAEAD(destination, Perspective::Client, version);
        LongHeaderKeys server = NewInitialAEAD(destination, Perspective::Server, version);
        EXPECT_EQ(coding::hex(seal(*client.sealer, known.clientInitial)), known.clientInitial.sealed);
        EXPECT_EQ(coding::hex(seal(*server.sealer, known.serverInitial)), known.serverInitial.sealed);

        Bytes packet = hex(known.serverInitial.sealed);
        const Bytes header = hex(known.serverInitial.header);
        // This number has 2 bytes and starts at size - 2, so the sample 4 bytes further on starts
        // at size + 2.
        client.opener->DecryptHeader(ByteView(packet).subspan(header.size() + 2, 16), packet[0],
                                     MutableBytes(packet).subspan(header.size() - 2, 2));
        // The header must be restored completely, since it is the associated data of the Open
        // below.
        EXPECT_EQ(Bytes(packet.begin(), packet.begin() + std::ptrdiff_t(header.size())), header);
        auto opened = client.opener->Open(MutableBytes(packet).subspan(header.size()), 1, header);
        ASSERT_TRUE(opened);
        EXPECT_EQ(coding::hex(*opened), known.serverInitial.payload);

        Bytes retry = hex(known.retry);
        // The last 16 bytes of a Retry packet are its tag, computed over what stays after the
        // resize.
        const Bytes tag(retry.end() - 16, retry.end());
        retry.resize(retry.size() - 16);
        EXPECT_EQ(coding::hex(GetRetryIntegrityTag(retry, destination, version)), coding::hex(tag));

        const CipherSuite& chacha = getCipherSuite(0x1303);
        const Bytes secret = hex(known.chachaSecret);
        const RTTStats rtt;
        UpdatableAEAD aead(rtt, Logger(), version);
        aead.SetWriteKey(chacha, secret);
        EXPECT_EQ(coding::hex(seal(aead, known.chacha)), known.chacha.sealed);
        // The secret after a key update depends on the version too, as version 2 uses other
        // labels.
        EXPECT_EQ(coding::hex(nextTrafficSecret(chacha, secret, version)), known.chachaNextSecret);
    }
}

TEST(PacketProtectionTest, ForgedPacketsAreRefusedAndLeaveTheKeysUsable) {
    LongHeaderKeys client = NewInitialAEAD(destination, Perspective::Client, Version::V1);
    LongHeaderKeys server = NewInitialAEAD(destination, Perspective::Server, Version::V1);
    Bytes packet(20 + aeadOverhead, 1), header{9};
    client.sealer->Seal(packet, 5, header);
    // Three bytes are less than a tag and must be refused as well, with the same error as a full
    // packet with one bit changed.
    for (std::size_t size : {std::size_t(3), packet.size()}) {
        Bytes forged(packet.begin(), packet.begin() + std::ptrdiff_t(size));
        forged[0] ^= 1;
        EXPECT_TRUE(server.opener->Open(forged, 5, header).error().is(ErrDecryptionFailed));
    }
    EXPECT_TRUE(server.opener->Open(packet, 5, header));
}

TEST(PacketProtectionTest, CompletesPacketNumbers) {
    // The arguments are the length in bytes, the largest number so far and the bytes received. The
    // result is the candidate nearest to the next expected number: after 257 that is 258, and for
    // 254 the choice is 254 or 510, of which 254 is nearer.
    EXPECT_EQ(decodePacketNumber(2, 0xa82f30ea, 0x9b32), 0xa82f9b32);
    EXPECT_EQ(decodePacketNumber(1, 0, 255), 255);
    EXPECT_EQ(decodePacketNumber(1, 255, 0), 256);
    EXPECT_EQ(decodePacketNumber(1, 257, 254), 254);
}

TEST(KeyUpdateTest, TwoUpdatesWithLatePackets) {
    for (std::uint16_t suite : {0x1301, 0x1302, 0x1303}) {
        Ends ends(suite);
        auto& [rtt, client, server, next] = ends;
        // However many packets go out, the update waits for the confirmation; the first packet
        // after it is in phase One.
        for (int i = 0; i < 200; ++i) EXPECT_EQ(ends.send(client).phase, KeyPhaseBit::Zero) << "not confirmed";
        const Ends::Sent late = ends.send(client), tooLate = ends.send(client);
        client.SetHandshakeConfirmed();

        const Ends::Sent first = ends.send(client);
        EXPECT_EQ(first.phase, KeyPhaseBit::One);
        EXPECT_EQ(ends.receive(server, first, Time(1h)), "");
        // The server followed the update at 1h, when it opened `first`, and keeps the old keys for
        // 600 ms. One millisecond more and a late packet can't be opened.
        EXPECT_EQ(ends.receive(server, late, Time(1h + 600ms)), "");
        EXPECT_EQ(ends.receive(server, tooLate, Time(1h + 601ms)), ErrKeysDropped.text());

        // The next update waits for the server to follow this one.
        EXPECT_EQ(client.SetLargestAcked(first.number).error().text(),
                  "KEY_UPDATE_ERROR (local): received ACK for key phase 1, but peer didn't update keys");
        // Nothing from the server has been opened in phase One yet, so even this many packets must
        // not begin another update.
        for (int i = 0; i < 100'000; ++i) ends.send(client);
        EXPECT_EQ(client.KeyPhase(), KeyPhaseBit::One);
        EXPECT_EQ(ends.receive(client, ends.send(server)), "");
        // The same acknowledgement that failed above is accepted now, because the client has just
        // opened a server packet in the new phase.
        ASSERT_TRUE(client.SetLargestAcked(first.number));
        const Ends::Sent second = ends.send(client);
        // The phase is a single bit, so the second update shows Zero again, under new keys.
        EXPECT_EQ(second.phase, KeyPhaseBit::Zero);
        EXPECT_EQ(ends.receive(server, second), "");
        EXPECT_EQ(ends.receive(client, ends.send(server)), "");
    }
}

TEST(KeyUpdateTest, RefusesAnUpdateBeforeTheLastOneWasAnswered) {
    Ends ends(0x1301);
    ends.client.SetHandshakeConfirmed();
    ASSERT_EQ(ends.receive(ends.client, ends.send(ends.server)), "");
    ASSERT_TRUE(ends.client.SetLargestAcked(1'000'000)); // makes this client go on at once
    for (int i = 0; i < 100; ++i) ends.send(ends.client);
    // The server follows the first update here but sends nothing after it.
    EXPECT_EQ(ends.receive(ends.server, ends.send(ends.client)), "");
    for (int i = 0; i < 100'000; ++i) ends.send(ends.client);
    // The acknowledgement claimed above covers numbers not yet sent, so the client does not wait
    // for an answer. The server has sent nothing under its new keys, knows that its peer can't
    // have seen them, and refuses.
    EXPECT_EQ(ends.receive(ends.server, ends.send(ends.client)), "KEY_UPDATE_ERROR (local): keys updated too quickly");
}
