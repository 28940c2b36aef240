/*
 * Keeps the token key in a process-wide cache and in the caller's storage, in both only
 * enciphered. Reading goes from the cache to the storage and then through `decrypted`, which
 * builds its cipher from the installation's secret at each call. New keys and keys taken over meet
 * in `store`, which sets the cache and the storage together. The storage is only touched inside
 * `cache().modify`, which is what gives it one caller at a time, even with several objects.
 */
#include "KRModels/AppFoundation/KVTokensCryptKey.h"

#include "AsyncVanto/Atomic.h"
#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/AESSimpleEncryptor.h"
#include "platform/Bundle.h"
#include "platform/Descriptor.h"
#include "platform/store/InstallationSecret.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace kestovane {

using platform::Bytes;
using platform::fail;
using platform::Result;
using platform::SecretBytes;

const platform::Error TokenCryptKeyError::cryptError("the token key can't be enciphered or deciphered");
const platform::Error TokenCryptKeyError::badKey("not a token key");
const platform::Error TokenCryptKeyError::keyIsEmptyInStorage("no token key is stored");

namespace {

constexpr const char* source = "KRModels/KVTokensCryptKey";

void logError(const std::string& message, const char* function) {
    DiagLog::shared()->logError("TokenCryptKeyError: " + message, {}, {source, function});
}

/// The enciphered key. Whoever changes the storage holds the lock, so that the two stay the same.
Atomic<std::optional<Bytes>>& cache() {
    // Never deleted, so that threads still running while the process exits can go on using it.
    static auto& key = *new Atomic<std::optional<Bytes>>;
    return key;
}

Result<AESSimpleEncryptor> keyCryptor() {
    auto password = CryptKeys::tokensCryptKeyPassword();
    auto cryptor = password ? AESSimpleEncryptor::from(*password) : fail(password.error());
    if (cryptor) return cryptor;
    logError("Failed to create encryptor!", "keyCryptor()");
    return fail(platform::join({TokenCryptKeyError::cryptError, cryptor.error()}, ": "));
}

Result<SecretBytes> decrypted(const Bytes& encryptedKeyIv) {
    auto cryptor = keyCryptor();
    if (!cryptor) return fail(cryptor.error());
    auto key = cryptor->decrypt(encryptedKeyIv);
    if (!key) return fail(TokenCryptKeyError::cryptError);
    // That the deciphering succeeded doesn't yet show that the content is a key: it must also have
    // exactly the size that `generateAndSaveNewKey` asks for.
    if (key->size() != AESSimpleEncryptor::DefaultKeyIvSize) return fail(TokenCryptKeyError::badKey);
    return *key;
}

} // namespace

Result<SecretBytes> CryptKeys::tokensCryptKeyPassword() {
    return platform::store::installationSecret("tokens", AESSimpleEncryptor::DefaultKeyIvSize);
}

Result<SecretBytes> CryptKeys::mTLSPassphrase() {
    const std::filesystem::path file = platform::folders::system("/etc/tellun/mtls-passphrase");
    const platform::Descriptor descriptor(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    // The state is taken from the open descriptor and not from the path, so the permissions and
    // the size are those of the very file that is read, even if the path is replaced meanwhile.
    struct stat state{};
    if (!descriptor || ::fstat(descriptor.get(), &state) != 0)
        return fail(platform::lastPosixError("open " + file.string()));
    // One permission bit for the group or others is enough: 0600 and 0400 pass, 0640 is refused.
    if (state.st_mode & (S_IRWXG | S_IRWXO)) return fail(file.string() + " is open to others than its owner");
    SecretBytes phrase(static_cast<std::size_t>(state.st_size));
    if (::read(descriptor.get(), phrase.data(), phrase.size()) != state.st_size)
        return fail(platform::lastPosixError("read " + file.string()));
    while (!phrase.empty() && (phrase.back() == '\n' || phrase.back() == '\r')) phrase.pop_back();
    // Tested after the line ends are cut, so a file with nothing but a line end is refused like
    // one without any bytes.
    if (phrase.empty()) return fail(file.string() + " is empty");
    return phrase;
}

Result<SecretBytes> KVTokensCryptKey::get() const {
    auto encrypted = getEncrypted();
    if (!encrypted) return fail(encrypted.error());
    auto key = decrypted(*encrypted);
    if (!key) logError("Failed to decrypt key!", "get()");
    return key;
}

Result<Bytes> KVTokensCryptKey::getEncrypted() const {
    return cache().modify([&](std::optional<Bytes>& cached) -> Result<Bytes> {
        if (cached) return *cached;
        auto stored = storage_->read();
        if (!stored) return fail(stored.error());
        if (!*stored || (*stored)->empty()) {
            logError("getTokensKey error", "getEncrypted()");
            return fail(TokenCryptKeyError::keyIsEmptyInStorage);
        }
        // Only a value that was read and isn't empty gets here. A failed or fruitless read is not
        // remembered, and the next call asks the storage again.
        cached = std::move(*stored);
        return *cached;
    });
}

Result<> KVTokensCryptKey::generateAndSaveNewKey() const {
    auto key = AESSimpleEncryptor::randomData(AESSimpleEncryptor::DefaultKeyIvSize);
    if (!key) return fail(key.error());
    auto cryptor = keyCryptor();
    if (!cryptor) return fail(cryptor.error());
    // Goes straight to `store`, without the trial that `save` makes, as the key was made and
    // enciphered right here.
    if (auto encrypted = cryptor->encrypt(*key)) return store(*encrypted);
    logError("Failed to encrypt key!", "save(_:)");
    return fail(TokenCryptKeyError::cryptError);
}

Result<> KVTokensCryptKey::save(const Bytes& encryptedKeyIv) const {
    // The trial comes first, so bytes that don't give a key of the right size under this
    // installation's secret replace neither the cached key nor the stored one.
    if (decryptedKeyFrom(encryptedKeyIv)) return store(encryptedKeyIv);
    DiagLog::shared()->logInfo("🪵 TokenCryptKeyError.badKey", {}, {source, "save(encryptedKeyIv:)"});
    return fail(TokenCryptKeyError::badKey);
}

/// The key is in use from now on, also when it can't be stored: `checkKeyInStorage` tries again.
Result<> KVTokensCryptKey::store(const Bytes& encryptedKeyIv) const {
    auto stored = cache().modify([&](std::optional<Bytes>& cached) {
        cached = encryptedKeyIv;
        return storage_->write(encryptedKeyIv);
    });
    if (!stored) logError("saveTokensKey error " + stored.error().text(), "save(_:)");
    return stored;
}

Result<> KVTokensCryptKey::remove() const {
    // The cache is cleared first and stays so if the storage fails; the next `getEncrypted` then
    // asks the storage again.
    auto removed = cache().modify([&](std::optional<Bytes>& cached) {
        cached.reset();
        return storage_->remove();
    });
    if (!removed) logError("deleteTokensKey error " + removed.error().text(), "delete()");
    return removed;
}

void KVTokensCryptKey::checkKeyInStorage() const {
    const char* outcome = cache().modify([&](const std::optional<Bytes>& cached) {
        // A failed read counts as a loss, too, and leads to a write. With nothing cached, the
        // storage isn't touched.
        if (cached)
            if (auto stored = storage_->read(); !stored || !*stored) {
                storage_->write(*cached);
                return "🪵 we have key in RAM, but it's not in storage (KC) save key";
            }
        return "🪵 checkKeyInStorage - Key is in Ram and storage";
    });
    DiagLog::shared()->logInfo(outcome, {}, {source, "checkKeyInStorage()"});
}

Result<SecretBytes> KVTokensCryptKey::decryptedKeyFrom(const Bytes& encryptedKeyIv) {
    auto key = decrypted(encryptedKeyIv);
    // Whatever the cause, the caller gets `badKey`, also when the installation's secret couldn't
    // be had.
    return key ? key : fail(TokenCryptKeyError::badKey);
}

} // namespace kestovane
