#pragma once
// The key that the API's tokens are enciphered under. It is random, made once for a user, and kept in a storage that
// the caller provides, where it is enciphered itself: under a secret of the installation.

#include "platform/Bytes.h"
#include "platform/Error.h"
#include "platform/SecretBytes.h"

#include <memory>
#include <optional>

namespace kestovane {

struct TokenCryptKeyError {
    static const platform::Error cryptError;          // the key can't be enciphered or deciphered
    static const platform::Error badKey;              // it is none
    static const platform::Error keyIsEmptyInStorage; // there is none
};

/// Where the enciphered key is kept: one value. Called by one thread at a time.
class KVTokensCryptKeyStorage {
public:
    virtual ~KVTokensCryptKeyStorage() = default;
    virtual platform::Result<std::optional<platform::Bytes>> read() = 0;
    virtual platform::Result<> write(const platform::Bytes&) = 0;
    virtual platform::Result<> remove() = 0;
};

namespace CryptKeys {
/// What the token key is enciphered under.
platform::Result<platform::SecretBytes> tokensCryptKeyPassword();
/// What the client's private key for the API is enciphered under: the content of /etc/tellun/mtls-passphrase, without
/// the end of its line. The installation puts it there; refused when others than the file's owner can reach it.
platform::Result<platform::SecretBytes> mTLSPassphrase();
} // namespace CryptKeys

/// All objects of a process share the last key that one of them has read or saved, so that the storage is asked only
/// once. Safe from any thread. The storage's own errors are passed on.
class KVTokensCryptKey {
public:
    explicit KVTokensCryptKey(std::shared_ptr<KVTokensCryptKeyStorage> storage) : storage_(std::move(storage)) {}

    platform::Result<platform::SecretBytes> get() const;
    /// As it is stored, for another process that shares this installation's secrets.
    platform::Result<platform::Bytes> getEncrypted() const;

    platform::Result<> generateAndSaveNewKey() const;
    /// Takes over a key that `getEncrypted` gave.
    platform::Result<> save(const platform::Bytes& encryptedKeyIv) const;
    /// Also makes this process forget the key.
    platform::Result<> remove() const;

    /// Puts the key back into a storage that has lost it.
    void checkKeyInStorage() const;

    static platform::Result<platform::SecretBytes> decryptedKeyFrom(const platform::Bytes& encryptedKeyIv);

private:
    platform::Result<> store(const platform::Bytes& encryptedKeyIv) const;

    std::shared_ptr<KVTokensCryptKeyStorage> storage_;
};

} // namespace kestovane
