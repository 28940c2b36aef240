/*
 * Follows a packet from the sender's counter to the receiver's replay check, then tests the
 * counter filter and the key exchange by themselves. A datagram begins with the nonce, whose last
 * 8 bytes are the counter, and a receiver accepts each counter once. Sender and receiver need the
 * same key but opposite values of the flag that tells the two directions apart.
 */
#include "coding/Text.h"
#include "engine/vpn-engine/crypto/Receive.h"
#include "engine/vpn-engine/crypto/Send.h"
#include "peer/tunnel/KeyExchange.h"

#include <gtest/gtest.h>

using namespace engine::crypto;
using platform::Bytes;

TEST(SealingTest, OpensAtTheOtherEndOnlyAndOnce) {
    for (Algorithm algorithm : {Algorithm::aegis256X2, Algorithm::chaCha20Poly1305}) {
        const Bytes key(32, 0x42), packet(1400, 0x45);
        // Sealed with false, so it opens with true, at the server. The other receiver has the same
        // key and still must refuse it: a client doesn't accept what a client has sent.
        const auto send = Send::NewSend(algorithm, false, key).value();
        const auto server = Receive::NewReceive(algorithm, true, key).value();
        const auto client = Receive::NewReceive(algorithm, false, key).value();

        Bytes buffer(packet.size() + send->overhead());
        EXPECT_TRUE(send->Encrypt(std::span(buffer).first(buffer.size() - 1), packet).empty()) << "too little room";
        const auto datagram = send->Encrypt(buffer, packet);
        ASSERT_EQ(datagram.size(), packet.size() + datagramOverhead(algorithm));
        // The counter is 1, with its lowest byte first.
        EXPECT_EQ(coding::hex(datagram.subspan(send->nonceSize() - 8, 8)), "0100000000000000");

        // Decrypt works in place and may change its input even when it fails, so the next attempt
        // starts from a fresh copy.
        Bytes copy(datagram.begin(), datagram.end());
        EXPECT_EQ(client->Decrypt(copy).error().text(), "open: message authentication failed");
        copy.assign(datagram.begin(), datagram.end());
        const auto opened = server->Decrypt(copy);
        ASSERT_TRUE(opened);
        EXPECT_TRUE(std::ranges::equal(*opened, packet));
        // The datagram is genuine but its counter was used a moment ago, so the replay check is
        // what refuses it.
        EXPECT_EQ(server->Decrypt(datagram).error().text(), "replay detected");

        // A bare nonce passes the check of the length but has no tag that could be right. One byte
        // less can't even hold the nonce.
        Bytes shortest(send->nonceSize());
        EXPECT_EQ(server->Decrypt(shortest).error().text(), "open: message authentication failed");
        shortest.pop_back();
        EXPECT_EQ(server->Decrypt(shortest).error().text(), "packet too short: " + std::to_string(shortest.size()));
    }
}

TEST(FilterTest, AcceptsEachCounterOnceWithinItsWindow) {
    // 8,130 below the largest count plus one. Counters from here on are refused, even when they
    // are new.
    constexpr std::uint64_t end = 0 - std::uint64_t{8130};
    struct Step {
        std::uint64_t counter;
        bool accepted;
    };
    // With 10,000 as the highest, 1,872 lies 8,128 behind and is accepted, 1,871 lies 8,129 behind
    // and isn't: the window is the ring of 8,192 less one word of 64. 8,255 falls on the same
    // place as 63, and 5 + 3 * 8,192 on that of 5, yet both are new.
    const std::vector<Step> sequences[] = {
        {{0, true}, {0, false}, {3, true}, {2, true}, {3, false}},
        {{10'000, true}, {1'872, true}, {1'871, false}, {1'872, false}},
        // Words of the ring that come into use again are empty, those still in the window are not.
        {{63, true}, {64, true}, {8'191, true}, {64, false}, {8'192, true}, {8'255, true}, {8'254, true}},
        {{5, true}, {5 + 3 * 8'192, true}, {4 + 3 * 8'192, true}, {5 + 2 * 8'192 + 64, true}},
        {{end, false}, {1, true}, {end - 1, true}, {end - 1, false}, {end, false}},
    };
    for (const auto& sequence : sequences) {
        Filter filter;
        for (const Step& step : sequence) EXPECT_EQ(filter.IsCounterValid(step.counter), step.accepted) << step.counter;
    }
}

TEST(ExchangeTest, GivesBothEndsTheSameKey) {
    const ExchangeSender exchange(newExchangeData().value());
    const ExchangeKeys offer = exchange.StartExchange();
    EXPECT_EQ(offer.curveKey.size(), 32u);
    EXPECT_EQ(offer.kemKey.size(), 1184u);
    const peer::ExchangeAnswer answer = peer::answerExchange(offer).value();
    ASSERT_EQ(answer.key.size(), 32u);
    // The client gets the curve key and the ciphertext. The key in the answer is the server's own
    // result and serves for the comparison.
    EXPECT_EQ(exchange.FinishExchange(answer.curveKey, answer.ciphertext).value(), answer.key);

    auto failure = [&](ByteView curveKey, ByteView ciphertext) {
        const std::string text = exchange.FinishExchange(curveKey, ciphertext).error().text();
        // Compares the name of the failed step, in front of the first colon. A text without a
        // colon is taken whole.
        return text.substr(0, text.find(':'));
    };
    EXPECT_EQ(failure(ByteView(answer.curveKey).first(31), answer.ciphertext), "get curve");
    EXPECT_EQ(failure(answer.curveKey, ByteView(answer.ciphertext).first(1087)), "get kem");
    // The length is right, so this gets past the first step, but no shared secret can be made from
    // such a key.
    EXPECT_EQ(failure(Bytes(32), answer.ciphertext), "ecdh");

    // Servers in the field derive the same way: SHAKE256 over label, curve secret and KEM secret.
    EXPECT_EQ(coding::hex(calculateSharedSecret(Bytes(32, 1), Bytes(32, 2)).value()),
              "6f117d61611b3ce54f4786d9d2fffab636161eea23d7321b84d1d1d14a4a3926");
}
