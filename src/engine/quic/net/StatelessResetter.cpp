/*
 * Derives stateless reset tokens from connection IDs: create settles on a given or random key, and
 * each token is an HMAC-SHA-256 of the ID under it. The key is only read afterwards, so no lock is
 * needed.
 */
#include "engine/quic/net/StatelessResetter.h"

#include "platform/Random.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace engine::quic {

platform::Result<StatelessResetter> StatelessResetter::create(const std::optional<StatelessResetKey>& key) {
    if (key) return StatelessResetter(*key);
    StatelessResetKey random;
    if (auto filled = platform::fillRandom(random); !filled) return platform::fail(filled.error());
    return StatelessResetter(random);
}

StatelessResetToken StatelessResetter::GetStatelessResetToken(const ConnectionID& id) const {
    std::array<std::uint8_t, 32> code;
    const ByteView bytes = id.Bytes();
    if (!::HMAC(::EVP_sha256(), key_.data(), static_cast<int>(key_.size()), bytes.data(), bytes.size(), code.data(),
                nullptr))
        bug("HMAC-SHA-256 is missing");
    StatelessResetToken token;
    // A token has 16 bytes, so the second half of the code is dropped.
    std::copy_n(code.begin(), token.size(), token.begin());
    return token;
}

} // namespace engine::quic
