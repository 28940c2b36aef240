/*
 * Enciphers and deciphers with AES-CBC through OpenSSL's EVP interface. The from() overloads all
 * end in the one that checks sizes, so an existing encryptor has a key of 16 or 32 bytes and a
 * vector of 16, and crypt() relies on that without checking again. Both directions run through
 * crypt(), which keeps its result in SecretBytes; only enciphered bytes and the final string are
 * copied out. Password-based keys are derived as one block of 48 bytes, which the combined from()
 * then splits.
 */
#include "KRModels/AppFoundation/AESSimpleEncryptor.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "coding/Text.h"
#include "platform/Random.h"

#include <climits>
#include <iostream>
#include <memory>
#include <openssl/err.h>
#include <openssl/evp.h>

namespace kestovane {

using platform::Bytes;
using platform::bytesOf;
using platform::ByteView;
using platform::Result;
using platform::SecretBytes;

const platform::Error AESSimpleEncryptor::Error::badKey("an AES key has 16 or 32 bytes");
const platform::Error AESSimpleEncryptor::Error::badIv("an initialization vector has 16 bytes");

namespace {

constexpr std::size_t maxKeySize = 32, blockSize = 16;

} // namespace

// MARK: making one

Result<AESSimpleEncryptor> AESSimpleEncryptor::from(ByteView key, ByteView iv) {
    // The key is checked before the vector, so when both are wrong the caller gets badKey.
    if (key.size() != 16 && key.size() != maxKeySize) {
        std::cout << "\"Error: Failed to set a key.\"" << std::endl;
        return platform::fail(Error::badKey);
    }
    if (iv.size() != blockSize) {
        std::cout << "\"Error: Failed to set an initial vector.\"" << std::endl;
        return platform::fail(Error::badIv);
    }
    return AESSimpleEncryptor(key, iv);
}

Result<AESSimpleEncryptor> AESSimpleEncryptor::from(ByteView keyIv) {
    // 48 bytes split into key 0-31 and vector 32-47. With 32 bytes the vector is the second half
    // of the key, with 16 both are the same bytes. 20 bytes give a key of 20, which is refused as
    // badKey.
    return from(keyIv.first(std::min(keyIv.size(), maxKeySize)), keyIv.last(std::min(keyIv.size(), blockSize)));
}

Result<AESSimpleEncryptor> AESSimpleEncryptor::from(const std::string& key, const std::string& iv) {
    return from(bytesOf(key), bytesOf(iv));
}

Result<AESSimpleEncryptor> AESSimpleEncryptor::from(const std::string& keyIv) {
    // The limits of 32 and 16 count characters here, while the sizes are checked in bytes. One
    // two-byte character among the first 32 makes a key of 33 bytes, and that fails.
    const std::vector<std::string> characters = components(keyIv, 1);
    auto text = [&](std::size_t begin, std::size_t end) {
        std::string part;
        for (std::size_t i = begin; i < end; ++i) part += characters[i];
        return part;
    };
    const std::size_t size = characters.size();
    return from(text(0, std::min(size, maxKeySize)), text(size - std::min(size, blockSize), size));
}

// MARK: enciphering

std::optional<SecretBytes> AESSimpleEncryptor::crypt(ByteView data, Operation operation) const {
    // EVP takes and returns lengths as int; this bound keeps the input plus one block of padding
    // within it.
    if (data.size() > INT_MAX - blockSize) return std::nullopt;
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    // A key that isn't 32 bytes long can only have 16, since from() lets no other size through.
    const EVP_CIPHER* cipher = key_.size() == maxKeySize ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
    // Padding adds 1 to 16 bytes, so one extra block is enough. Enciphering 20 bytes takes a
    // buffer of 36: the update writes 16, the final step 16 more, and the result is cut to 32.
    SecretBytes result(data.size() + blockSize);
    int length = 0, rest = 0;
    // The order matters: the final step writes behind what the update wrote, and when deciphering
    // it also checks the padding. That is where a wrong key or a length that isn't a multiple of
    // 16 shows.
    if (!context ||
        EVP_CipherInit_ex(context.get(), cipher, nullptr, key_.data(), iv_.data(), operation == Operation::encrypt) !=
            1 ||
        EVP_CipherUpdate(context.get(), result.data(), &length, data.data(), static_cast<int>(data.size())) != 1 ||
        EVP_CipherFinal_ex(context.get(), result.data() + length, &rest) != 1) {
        std::cout << "Error: Failed to crypt data. Status " << ERR_GET_REASON(ERR_peek_last_error()) << std::endl;
        return std::nullopt;
    }
    result.resize(static_cast<std::size_t>(length + rest));
    return result;
}

std::optional<Bytes> AESSimpleEncryptor::encrypt(ByteView data) const {
    auto result = crypt(data, Operation::encrypt);
    return result ? std::optional(Bytes(result->begin(), result->end())) : std::nullopt;
}

std::optional<std::string> AESSimpleEncryptor::decryptString(ByteView data) const {
    auto result = decrypt(data);
    // A wrong key yields valid padding by chance about once in 256 times; the UTF-8 check turns
    // away most of what slips through that way.
    if (!result || !coding::isUtf8(*result)) return std::nullopt;
    return std::string(platform::textOf(*result));
}

// MARK: keys

std::optional<SecretBytes> AESSimpleEncryptor::derivePbkdf2_sha1Key(ByteView password, ByteView salt,
                                                                    std::uint32_t iterations) {
    SecretBytes key(DefaultKeyIvSize);
    // OpenSSL takes these three as int, and a larger value would turn negative in the casts below.
    if (password.size() > INT_MAX || salt.size() > INT_MAX || iterations > INT_MAX) return std::nullopt;
    if (PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(password.data()), static_cast<int>(password.size()),
                          salt.data(), static_cast<int>(salt.size()), static_cast<int>(iterations), EVP_sha1(),
                          static_cast<int>(key.size()), key.data()) != 1)
        return std::nullopt;
    return key;
}

std::optional<AESSimpleEncryptor> AESSimpleEncryptor::pbkdf2_sha1(ByteView password, ByteView salt,
                                                                  std::uint32_t iterations) {
    auto key = derivePbkdf2_sha1Key(password, salt, iterations);
    if (!key) return std::nullopt;
    // The derived 48 bytes hold both key and vector, so the same password, salt and iteration
    // count give the same pair again.
    auto encryptor = from(*key);
    return encryptor ? std::optional(std::move(*encryptor)) : std::nullopt;
}

Result<SecretBytes> AESSimpleEncryptor::randomData(std::size_t length) {
    SecretBytes bytes(length);
    if (auto filled = platform::fillRandom(bytes); !filled) return platform::fail(filled.error());
    return bytes;
}

// MARK: texts of openssl enc

std::optional<std::string> AESEncryption::decrypt(const std::string& base64, const std::string& withPassphrase) {
    // "Salted__", a salt of 8 bytes and the enciphered text. Line ends and the like don't count.
    constexpr std::size_t headSize = 16;
    std::string digits = base64;
    // The test for 0x80 comes first so that isalnum() sees only ASCII, whatever the locale; the
    // unsigned parameter keeps negative values away from it.
    std::erase_if(digits,
                  [](unsigned char c) { return c >= 0x80 || (!std::isalnum(c) && c != '+' && c != '/' && c != '='); });
    const auto blob = coding::fromBase64(digits);
    // A blob of 16 bytes or less has a head but nothing enciphered behind it.
    if (!blob || blob->size() <= headSize || withPassphrase.size() > INT_MAX) return std::nullopt;

    SecretBytes keyIv(AESSimpleEncryptor::DefaultKeyIvSize);
    const ByteView passphrase = bytesOf(withPassphrase);
    // The salt is at bytes 8 to 15. MD5 gives 16 bytes at a time, so three chained digests fill
    // the 48: two for the key, the third for the vector. The call returns the key's length, hence
    // the comparison with 32.
    if (EVP_BytesToKey(EVP_aes_256_cbc(), EVP_md5(), blob->data() + 8, passphrase.data(),
                       static_cast<int>(passphrase.size()), 1, keyIv.data(), keyIv.data() + maxKeySize) != maxKeySize)
        return std::nullopt;
    // The result of from() needs no check here: 48 bytes always split into valid sizes.
    return AESSimpleEncryptor::from(keyIv)->decryptString(ByteView(*blob).subspan(headSize));
}

} // namespace kestovane
