#pragma once
// AES in CBC mode with PKCS#7 padding, as stored and exchanged data has it. Nothing here tells whether a text was
// changed on its way: new formats take an authenticated cipher.

#include "platform/Bytes.h"
#include "platform/Error.h"
#include "platform/SecretBytes.h"

#include <optional>

namespace kestovane {

/// A key and an initialization vector. An immutable value, good for any number of texts and threads.
class AESSimpleEncryptor {
public:
    /// The size of both in one: a key of 32 bytes and a vector of 16.
    static constexpr std::size_t DefaultKeyIvSize = 48;

    struct Error {
        static const platform::Error badKey; // is not of 16 or 32 bytes
        static const platform::Error badIv;  // is not of 16 bytes
    };

    static platform::Result<AESSimpleEncryptor> from(platform::ByteView key, platform::ByteView iv);
    /// The key is the first 32 bytes at the most, the vector the last 16; in a short one they overlap.
    static platform::Result<AESSimpleEncryptor> from(platform::ByteView keyIv);
    // The same with texts, which are cut between characters.
    static platform::Result<AESSimpleEncryptor> from(const std::string& key, const std::string& iv);
    static platform::Result<AESSimpleEncryptor> from(const std::string& keyIv);

    enum class Operation : std::uint32_t { encrypt, decrypt };
    /// Nothing when it fails, as it does nearly always with the wrong key.
    std::optional<platform::SecretBytes> crypt(platform::ByteView data, Operation) const;
    std::optional<platform::Bytes> encrypt(platform::ByteView data) const;
    std::optional<platform::Bytes> encrypt(const std::string& text) const { return encrypt(platform::bytesOf(text)); }
    std::optional<platform::SecretBytes> decrypt(platform::ByteView data) const {
        return crypt(data, Operation::decrypt);
    }
    /// Nothing also when the result is no UTF-8.
    std::optional<std::string> decryptString(platform::ByteView data) const;

    /// A key and a vector from a password, with PBKDF2 and HMAC-SHA1.
    static std::optional<platform::SecretBytes> derivePbkdf2_sha1Key(platform::ByteView password,
                                                                     platform::ByteView salt, std::uint32_t iterations);
    static std::optional<AESSimpleEncryptor> pbkdf2_sha1(platform::ByteView password, platform::ByteView salt,
                                                         std::uint32_t iterations);

    static platform::Result<platform::SecretBytes> randomKey() { return randomData(32); }
    static platform::Result<platform::SecretBytes> randomIv() { return randomData(16); }
    static platform::Result<platform::SecretBytes> randomSalt() { return randomData(8); }
    static platform::Result<platform::SecretBytes> randomData(std::size_t length);

private:
    AESSimpleEncryptor(platform::ByteView key, platform::ByteView iv)
        : key_(key.begin(), key.end()), iv_(iv.begin(), iv.end()) {}

    platform::SecretBytes key_;
    platform::SecretBytes iv_;
};

namespace AESEncryption {
/// Opens what `openssl enc -aes-256-cbc -md md5 -base64` made. Nothing when that fails.
std::optional<std::string> decrypt(const std::string& base64, const std::string& withPassphrase);
} // namespace AESEncryption

} // namespace kestovane
