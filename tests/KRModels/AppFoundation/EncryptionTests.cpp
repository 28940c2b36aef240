/*
 * Checks the encryption of tokens from the cipher up to the key that opens them. The cipher, the
 * key derivation and the digest are held against known vectors. Tokens come next: KVTokens asks a
 * function for its key, that function reads KVTokensCryptKey, and this in turn reads encrypted
 * bytes from a storage kept in the keychain. The keychain item outlives a single object and is
 * shared between processes, so the tests of tokens and key save a fresh key before they rely on
 * one.
 */
#include "Hex.h"
#include "KRModels/AppFoundation/AESSimpleEncryptor.h"
#include "KRModels/AppFoundation/KVTokens.h"
#include "KRModels/AppFoundation/KVTokensCryptKey.h"
#include "KRModels/app/Sha512Util.h"
#include "platform/Bundle.h"
#include "platform/store/Keychain.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

using namespace kestovane;
using platform::Bytes;
using platform::bytesOf;
using platform::ByteView;

TEST(AESSimpleEncryptorTest, PublishedVectors) {
    const auto iv = hex("000102030405060708090a0b0c0d0e0f");
    const auto text = hex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51");
    const struct {
        const char *key, *firstBlocks;
    } cases[] = {
        {"2b7e151628aed2a6abf7158809cf4f3c", "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"},
        {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4",
         "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"},
    };
    // A key of 32 hex digits is 16 bytes and one of 64 is 32 bytes, so the same text goes through
    // both key sizes with the same vector.
    for (const auto& [key, firstBlocks] : cases) {
        auto encryptor = *AESSimpleEncryptor::from(hex(key), iv);
        const Bytes encrypted = *encryptor.encrypt(text);
        // Only the first 64 hex digits are compared, which are the two 16-byte blocks of the text.
        // The padding block after them is covered by the size: 32 bytes of text fill their blocks,
        // so a whole block is added and 48 come out.
        EXPECT_EQ(coding::hex(encrypted).substr(0, 64), firstBlocks);
        EXPECT_EQ(encrypted.size(), text.size() + 16);
        EXPECT_TRUE(std::ranges::equal(*encryptor.decrypt(encrypted), text));
    }

    const struct {
        std::uint32_t iterations;
        const char* key;
    } derived[] = {{1, "0c60c80f961f0e71f3a9b524af6012062fe037a6"},
                   {2, "ea6c014dc72d6f8ccd1ed92ace1d41f0d8de8957"},
                   {4096, "4b007901b765489abead49d926f721d065a429c1"}};
    // The expected values are 20 bytes, one SHA-1 output. PBKDF2 builds its result block by block,
    // so the start of a longer key does not depend on how much is asked for, and a comparison of
    // the prefix is enough.
    for (const auto& [iterations, key] : derived)
        EXPECT_TRUE(
            coding::hex(*AESSimpleEncryptor::derivePbkdf2_sha1Key(bytesOf("password"), bytesOf("salt"), iterations))
                .starts_with(key));
}

TEST(AESSimpleEncryptorTest, KeysOfEverySize) {
    using Error = AESSimpleEncryptor::Error;
    // The bytes count up from 0 to 47, so a key or vector cut at the wrong place would give
    // another ciphertext.
    Bytes blob;
    for (int i = 0; i < 48; ++i) blob.push_back(static_cast<std::uint8_t>(i));
    const ByteView all(blob);
    // A single blob is split by position: the key is its first 32 bytes and the vector its last
    // 16. With 48 bytes they just meet at 32. With 47 the vector starts at 31, so byte 31 belongs
    // to both.
    const auto whole = *AESSimpleEncryptor::from(all);
    EXPECT_EQ(whole.encrypt("x"), AESSimpleEncryptor::from(all.first(32), all.last(16))->encrypt("x"));
    // A shorter one overlaps.
    EXPECT_EQ(AESSimpleEncryptor::from(all.first(47))->encrypt("x"),
              AESSimpleEncryptor::from(all.first(32), all.subspan(31, 16))->encrypt("x"));
    EXPECT_TRUE(AESSimpleEncryptor::from(all.first(16)));
    EXPECT_TRUE(AESSimpleEncryptor::from(all.first(15)).error().is(Error::badKey));
    // AES itself knows 24-byte keys, but this class refuses them. The vector is valid here, so the
    // error can only come from the key.
    EXPECT_TRUE(AESSimpleEncryptor::from(all.first(24), all.first(16)).error().is(Error::badKey));
    EXPECT_TRUE(AESSimpleEncryptor::from(all.first(32), all.first(15)).error().is(Error::badIv));
    // Texts are cut between characters: 47 of one byte and one of two make a vector of 17.
    EXPECT_TRUE(AESSimpleEncryptor::from(std::string(48, 'a')));
    EXPECT_TRUE(AESSimpleEncryptor::from(std::string(47, 'a') + "é").error().is(Error::badIv));

    EXPECT_EQ(whole.decryptString(*whole.encrypt("")), "");
    // The decryption succeeds, but 0xff is not valid UTF-8, so there is no string to return. An
    // empty text, by contrast, comes back as an empty string and not as nothing.
    EXPECT_EQ(whole.decryptString(*whole.encrypt(Bytes{0xff})), std::nullopt);
    // 15 bytes are no whole number of 16-byte blocks.
    EXPECT_FALSE(whole.decrypt(all.first(15)));
}

TEST(AESEncryptionTest, OpensTextsOfOpenssl) {
    const std::string text = "U2FsdGVkX18BAgMEBQYHCHupq0y7wNWO/8CsNGhccVo=";
    EXPECT_EQ(AESEncryption::decrypt(text, "correct horse"), "203.0.113.7");
    // Line breaks and blanks within the base64 are skipped, so wrapped output can be read as it
    // is.
    EXPECT_EQ(AESEncryption::decrypt(text.substr(0, 20) + "\r\n " + text.substr(20), "correct horse"), "203.0.113.7");
    // This asks for inequality and not for std::nullopt, because a wrong password can by chance
    // leave padding that looks valid and then yields some other text.
    EXPECT_NE(AESEncryption::decrypt(text, "wrong horse"), "203.0.113.7");
    // The good text is 32 bytes: 16 of header and salt, then one block. The broken ones are empty,
    // the 16 bytes with no block after them, and 18 bytes, whose last two are no whole block.
    for (const char* broken : {"", "U2FsdGVkX18BAgMEBQYHCA==", "U2FsdGVkX18BAgMEBQYHCHup"})
        EXPECT_EQ(AESEncryption::decrypt(broken, "correct horse"), std::nullopt);
}

TEST(Sha512UtilTest, PublishedVectors) {
    EXPECT_EQ(Sha512Util::sha512Hex("abc"), "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
                                            "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f");
    EXPECT_EQ(Sha512Util::sha512Hex(""), "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce"
                                         "47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a538327af927da3e");
}

namespace {

/// One item of the keychain that all processes of the test share.
class KeychainStorage : public KVTokensCryptKeyStorage {
public:
    // An error of the lookup is turned into an empty optional, so callers see a missing item as
    // "no key" and not as a failure.
    platform::Result<std::optional<Bytes>> read() override {
        auto items = platform::store::Keychain::standard()->find({.service = "tokensKey"});
        return items ? std::optional(items->front().value) : std::optional<Bytes>();
    }
    platform::Result<> write(const Bytes& key) override {
        auto saved = platform::store::Keychain::standard()->save("tokensKey", "", "key", key);
        return saved ? platform::Result<>() : platform::fail(saved.error());
    }
    platform::Result<> remove() override {
        return platform::store::Keychain::standard()->remove({.service = "tokensKey"});
    }
};

// Every call makes a new object, so whatever one call leaves for the next has to live outside that
// object.
KVTokensCryptKey storedKey() { return KVTokensCryptKey(std::make_shared<KeychainStorage>()); }
// The key is read when the function is called, not when it is made. After a new key is saved, the
// next decryption therefore uses the new one.
KVTokens::CryptKey cryptKey() {
    return [] { return storedKey().get(); };
}

} // namespace

TEST(KVTokensTest, AnotherProcessReadsThemAndNobodyWithoutTheKey) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    // A fork copies the memory of the parent. Forking first makes sure that the child can get the
    // key from the shared storage alone.
    const pid_t child = ::fork(); // before this process knows a key
    if (child == 0) {
        ::close(ends[1]);
        std::uint8_t token[1000];
        // Blocks until the parent writes, which it does after saving the key. The pipe thus also
        // puts the two processes in order.
        auto size = ::read(ends[0], token, sizeof token);
        // The child answers through its exit code, 0 for the right text, and leaves with _exit so
        // that it runs no exit handlers of the copied test program.
        const KVTokens tokens{Bytes(token, token + size), {}, {}};
        ::_exit(*tokens.decryptedToken(cryptKey()) == std::optional<std::string>("access") ? 0 : 1);
    }
    ASSERT_TRUE(storedKey().generateAndSaveNewKey());
    const auto tokens = KVTokens::encrypt("access", "renewal", {1}, cryptKey());
    ASSERT_TRUE(tokens);
    EXPECT_EQ(*tokens->decryptedRenewToken(cryptKey()), "renewal");
    ASSERT_GT(::write(ends[1], tokens->token.data(), tokens->token.size()), 0);
    int status = -1;
    ::waitpid(child, &status, 0);
    // Zero means a normal exit with code 0; a crash of the child would show here as another value.
    EXPECT_EQ(status, 0);
    ::close(ends[0]);
    ::close(ends[1]);

    // Another key opens nothing, and no key is an error.
    const Bytes first = *storedKey().getEncrypted();
    ASSERT_TRUE(storedKey().generateAndSaveNewKey());
    // A wrong key of the right size is no error: the result holds a value, just not the token. A
    // key of 20 bytes, as below, is refused with badKey.
    EXPECT_NE(*tokens->decryptedToken(cryptKey()), "access");
    EXPECT_TRUE(
        tokens->decryptedToken([] { return platform::SecretBytes(20); }).error().is(TokenCryptKeyError::badKey));
    // save takes the encrypted form that getEncrypted returned, so putting the old bytes back
    // makes the old tokens readable again.
    ASSERT_TRUE(storedKey().save(first));
    EXPECT_EQ(*tokens->decryptedToken(cryptKey()), "access");
    // Empty tokens must not ask for a key at all; the function would abort the whole test.
    EXPECT_EQ(*KVTokens::empty().decryptedToken([]() -> platform::Result<platform::SecretBytes> { std::abort(); }),
              std::nullopt);
}

TEST(KVTokensCryptKeyTest, WhatIsDeletedStaysDeleted) {
    ASSERT_TRUE(storedKey().generateAndSaveNewKey());
    const Bytes encrypted = *storedKey().getEncrypted();
    // The key is 48 bytes, 32 for the cipher and 16 for the vector. Encrypting it adds a full
    // block of padding, hence 64.
    EXPECT_EQ(encrypted.size(), 64u);
    EXPECT_EQ(storedKey().get()->size(), 48u);

    // A storage that has lost the key gets it back …
    ASSERT_TRUE(KeychainStorage().remove());
    // Brings back the very same encrypted bytes from a copy outside this storage. remove has to
    // drop that copy too, or the check would revive a deleted key.
    storedKey().checkKeyInStorage();
    EXPECT_EQ(*KeychainStorage().read(), encrypted);
    // … but not after it was deleted.
    ASSERT_TRUE(storedKey().remove());
    storedKey().checkKeyInStorage();
    EXPECT_EQ(*KeychainStorage().read(), std::nullopt);
    EXPECT_TRUE(storedKey().get().error().is(TokenCryptKeyError::keyIsEmptyInStorage));

    // What is no key is refused, and changes nothing.
    auto cryptor = *AESSimpleEncryptor::from(*CryptKeys::tokensCryptKeyPassword());
    // 47 bytes encrypt to 48 and decrypt without trouble, so the refusal comes from the length of
    // what is inside.
    EXPECT_TRUE(storedKey().save(*cryptor.encrypt(Bytes(47))).error().is(TokenCryptKeyError::badKey));
    EXPECT_TRUE(storedKey().getEncrypted().error().is(TokenCryptKeyError::keyIsEmptyInStorage));

    // The secret of this installation is what it all hangs on.
    ASSERT_TRUE(storedKey().save(encrypted));
    // The encrypted key is still in the storage, but what opens it is gone. This comes last
    // because nothing saved before can be read afterwards.
    std::filesystem::remove_all(platform::folders::applicationSupport() / "secrets");
    EXPECT_FALSE(storedKey().get());
}
