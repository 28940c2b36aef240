/*
 * Keeps one client identity enciphered in a file and, once read, deciphered in `unlocked_`. Work
 * on both runs on `queue_`: `getIdentity` and `importIdentity` wait for their result, while
 * locking and resetting are queued and return at once. An import reads a PKCS#12 file with the
 * caller's password, writes it again under the installation's pass phrase, and only then replaces
 * the identity in memory.
 */
#include "KRSecurity/PrivateKeychain.h"

#include "BundleUtils/BundleUtils.h"
#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/KVTokensCryptKey.h"
#include "KRSecurity/ClientIdentityFile.h"
#include "platform/Descriptor.h"
#include "platform/FileContent.h"
#include "platform/store/Keychain.h"

#include <fcntl.h>

namespace kestovane {

using platform::Bytes;
using platform::fail;
using platform::http::ClientIdentity;
using platform::Result;

const platform::Error PrivateKeychainError::pkcs12NotFound("there is no such PKCS#12 file");
const platform::Error PrivateKeychainError::keychainError("the private keychain can't be used");

platform::Error PrivateKeychainError::secPKCS12ImportError(std::int64_t status) {
    return {"PrivateKeychainError.secPKCS12ImportError", status, "PKCS12 import error: " + std::to_string(status)};
}

namespace {

/// Replaces the file at once or not at all.
Result<> store(const Bytes& content, const std::filesystem::path& file) {
    if (auto made = platform::folders::make(file.parent_path()); !made) return made;
    // The temporary file lies beside the target because a rename can't cross file systems.
    // `mkostemp` fills in the six X's in place, so the string then holds the real name for the
    // rename and the unlink.
    std::string temporary = file.string() + ".XXXXXX";
    platform::Descriptor descriptor(::mkostemp(temporary.data(), O_CLOEXEC)); // mode 0600
    if (!descriptor) return fail(platform::lastPosixError("create " + temporary));
    // The order matters: the content is flushed before the rename gives it the final name, so a
    // crash between the two leaves the earlier file. A short write, say 100 of 200 bytes, counts
    // as a failure and stops before the rename.
    const bool isStored =
        ::write(descriptor.get(), content.data(), content.size()) == static_cast<ssize_t>(content.size()) &&
        ::fsync(descriptor.get()) == 0 && ::rename(temporary.c_str(), file.c_str()) == 0;
    if (isStored) return {};
    // Taken before `unlink`, which could overwrite `errno`.
    const platform::Error error = platform::lastPosixError("write " + file.string());
    ::unlink(temporary.c_str());
    return fail(error);
}

} // namespace

PrivateKeychain::PrivateKeychain(const std::string& named)
    : path_(platform::folders::applicationSupport() / BundleUtils::mainAppBundleIdentifier() / named) {}

/// The queue would drop what still waits, and a file that is to go would stay.
PrivateKeychain::~PrivateKeychain() {
    // Queued blocks capture `this`, so they have to finish while the members still exist.
    queue_.sync([] {});
}

void PrivateKeychain::lockKeychain() {
    queue_.async([this] {
        if (!unlocked_) return;
        unlocked_.reset();
        DiagLog::shared()->logInfo("SecKeychain did lock");
    });
}

void PrivateKeychain::resetKeychainFile() {
    queue_.async([this] {
        // Only the file goes. An identity already in `unlocked_` stays usable until it is locked
        // or replaced.
        std::error_code ignored;
        std::filesystem::remove(path_, ignored);
    });
}

/// Reads the file, if there is one. One of another pass phrase is of no use any more: the next import replaces it.
void PrivateKeychain::unlock() {
    // Has to run on the queue, since it sets `unlocked_`; `getIdentity` calls it from there. After
    // a failure `unlocked_` stays null, so the next call tries again.
    std::error_code error;
    if (unlocked_ || !std::filesystem::exists(path_, error)) return;
    auto passphrase = CryptKeys::mTLSPassphrase();
    auto content = platform::contentOf(path_);
    auto file = !passphrase ? fail(passphrase.error())
                : !content  ? fail(content.error())
                            : ClientIdentityFile::read(*content, *passphrase);
    if (file)
        unlocked_ = std::make_unique<ClientIdentityFile>(std::move(*file));
    else
        DiagLog::shared()->logError("Failed to open keychain. Error: " + file.error().text());
}

std::optional<ClientIdentity> PrivateKeychain::getIdentity(platform::ByteView certificate) {
    return queue_.sync([&]() -> std::optional<ClientIdentity> {
        unlock();
        // The stored identity is given out only for its own certificate; another one gets nothing,
        // and the file stays unlocked.
        if (!unlocked_ || !unlocked_->isFor(certificate)) return std::nullopt;
        return unlocked_->identity();
    });
}

Result<ClientIdentity> PrivateKeychain::importIdentity(const std::string& pkcs12Named,
                                                       const platform::SecretBytes& password,
                                                       const platform::Bundle& fromBundle) {
    return queue_.sync([&]() -> Result<ClientIdentity> {
        const std::filesystem::path source = fromBundle.resources / (pkcs12Named + ".p12");
        if (std::error_code error; !std::filesystem::exists(source, error))
            return fail(PrivateKeychainError::pkcs12NotFound);
        auto content = platform::contentOf(source);
        if (!content) return fail(content.error());
        auto imported = ClientIdentityFile::read(*content, password);
        if (!imported) {
            // The caller gets the reader's code as the status: code 5 gives "PKCS12 import error:
            // 5".
            const auto refused = PrivateKeychainError::secPKCS12ImportError(imported.error().code());
            DiagLog::shared()->logError(refused.text());
            return fail(refused);
        }

        // Each step runs only if the one before succeeded, so `stored` carries the first error.
        // Its text goes to the log, and the caller gets the general `keychainError`.
        auto passphrase = CryptKeys::mTLSPassphrase();
        auto enciphered = passphrase ? imported->write(*passphrase) : fail(passphrase.error());
        auto stored = enciphered ? store(*enciphered, path_) : fail(enciphered.error());
        if (!stored) {
            DiagLog::shared()->logError("cannot get keychain while trying to import identity: " +
                                        stored.error().text());
            return fail(PrivateKeychainError::keychainError);
        }
        // Memory changes only after the file is stored, so a failed import leaves the earlier
        // identity in place.
        unlocked_ = std::make_unique<ClientIdentityFile>(std::move(*imported));
        DiagLog::shared()->logInfo("import identity did end");
        return unlocked_->identity();
    });
}

} // namespace kestovane
