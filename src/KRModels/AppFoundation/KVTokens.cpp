/*
 * Enciphers and deciphers the pair of API tokens with a cipher built from the key that the
 * caller's function supplies. That function is asked anew for each operation, so neither key nor
 * cipher is kept between calls. Enciphering gives a complete record or nothing.
 */
#include "KRModels/AppFoundation/KVTokens.h"

#include "KRModels/AppFoundation/AESSimpleEncryptor.h"
#include "KRModels/AppFoundation/KVTokensCryptKey.h"

namespace kestovane {

using platform::Result;

namespace {

// An error of the key's source is passed on as it is; a key that the cipher refuses becomes
// `badKey`.
Result<AESSimpleEncryptor> encryptor(const KVTokens::CryptKey& cryptKey) {
    auto key = cryptKey();
    if (!key) return platform::fail(key.error());
    auto encryptor = AESSimpleEncryptor::from(*key);
    if (!encryptor) return platform::fail(TokenCryptKeyError::badKey);
    return encryptor;
}

Result<std::optional<std::string>> decrypted(const platform::Bytes& token, const KVTokens::CryptKey& cryptKey) {
    // Tested before the key is asked for, so the record from `empty()` reads as absent even where
    // no key is stored.
    if (token.empty()) return std::nullopt;
    auto opened = encryptor(cryptKey);
    if (!opened) return platform::fail(opened.error());
    return opened->decryptString(token);
}

} // namespace

std::optional<KVTokens> KVTokens::encrypt(const std::string& token, const std::string& renewToken,
                                          platform::Date createDate, const CryptKey& cryptKey) {
    auto opened = encryptor(cryptKey);
    if (!opened) return std::nullopt;
    auto first = opened->encrypt(token), second = opened->encrypt(renewToken);
    if (!first || !second) return std::nullopt;
    return KVTokens{std::move(*first), std::move(*second), createDate};
}

Result<std::optional<std::string>> KVTokens::decryptedToken(const CryptKey& usingKey) const {
    return decrypted(token, usingKey);
}
Result<std::optional<std::string>> KVTokens::decryptedRenewToken(const CryptKey& usingKey) const {
    return decrypted(renewToken, usingKey);
}

} // namespace kestovane
