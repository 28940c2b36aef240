/*
 * Opens address tokens by hand to pin down their layout. A token is a 32-byte nonce followed by a
 * DER record sealed with AES-256-GCM, under a key derived from the protector key and that nonce.
 */
#include "engine/quic/crypto/TokenGenerator.h"

#include "Hex.h"
#include "clock/VirtualClock.h"
#include "engine/quic/crypto/PacketProtection.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

using namespace engine::quic;

TEST(TokenGeneratorTest, OnlyTheKeyShowsWhoATokenWasFor) {
    const TokenProtectorKey key{1, 2, 3};
    const platform::VirtualClock clock({1'700'000'000});
    const TokenGenerator generator(key, clock);
    const Duration rtt = std::chrono::milliseconds(25);
    // The clock's seconds appear as nanoseconds and the 25 ms as 25'000 microseconds. With an IPv4
    // address the parts take 3 + 7 + 10 + 4 + 4 = 28 bytes, hence 301c. The port is not in it.
    auto fields = [](const std::string& address) { // a DER sequence
        return "010100" + address + "020817979cfe362a0000" + "020261a8" + "04000400";
    };
    const std::pair<Result<Bytes>, std::string> cases[] = {
        {generator.NewToken(*platform::SocketAddress::from("192.0.2.1", 443), rtt), "301c" + fields("040500c0000201")},
        {generator.NewToken(*platform::SocketAddress::from("2001:db8::1", 443), rtt),
         "3028" + fields("04110020010db8000000000000000000000001")},
        {generator.NewToken("pipe", rtt), "301c" + fields("04050170697065")},
    };
    for (const auto& [token, record] : cases) {
        ASSERT_TRUE(token);
        const ByteView nonce = ByteView(*token).first(32);
        // 44 bytes are a 32-byte key and a 12-byte IV.
        const auto keys = hkdfExpand(getCipherSuite(initialSuiteID), hkdfExtract(nonce, key),
                                     platform::bytesOf("vexnora address token"), 44);
        Bytes sealed(token->begin() + 32, token->end());
        const auto opened =
            XorNonceAEAD(EVP_aes_256_gcm(), ByteView(keys).first(32), ByteView(keys).last(12)).Open(sealed, 0, {});
        ASSERT_TRUE(opened);
        EXPECT_EQ(coding::hex(*opened), record);
    }
    // Equal input must still give another token, since each has its own nonce.
    EXPECT_NE(*cases[0].first, *generator.NewToken(*platform::SocketAddress::from("192.0.2.1", 443), rtt));
}
