#pragma once
// The client's certificate and private key for the API, which proves with them that it is the product's own. They come
// once from a file beside the program, and are kept in a file of their own, enciphered under a pass phrase that is the
// installation's: see `CryptKeys::mTLSPassphrase`.

#include "platform/Bundle.h"
#include "platform/Bytes.h"
#include "platform/Queue.h"
#include "platform/http/ClientIdentity.h"

namespace kestovane {

namespace Constants {
inline constexpr const char* mTLSKeychainName = ".mmm";
}

struct PrivateKeychainError {
    static const platform::Error pkcs12NotFound; // the bundle has no such file
    static const platform::Error keychainError;  // the keychain itself can't be used
    /// The file was refused; 0 when it holds no identity.
    static platform::Error secPKCS12ImportError(std::int64_t status);
};

class PrivateKeychainProtocol {
public:
    virtual ~PrivateKeychainProtocol() = default;
    /// Forgets what was deciphered. The next use deciphers it again.
    virtual void lockKeychain() = 0;
    virtual void resetKeychainFile() = 0;
};

class IdentityKeychain {
public:
    virtual ~IdentityKeychain() = default;
    /// The identity of a certificate, given as DER; nothing when it has not been imported.
    virtual std::optional<platform::http::ClientIdentity> getIdentity(platform::ByteView certificate) = 0;
    /// Takes the identity from NAME.p12 among the bundle's resources, and keeps it in place of an earlier one.
    virtual platform::Result<platform::http::ClientIdentity> importIdentity(const std::string& pkcs12Named,
                                                                            const platform::SecretBytes& password,
                                                                            const platform::Bundle& fromBundle) = 0;
};

class MTLSKeychain : public IdentityKeychain, public PrivateKeychainProtocol {};

class ClientIdentityFile;

/// Safe from any thread. Reading and importing wait for the disk; locking and resetting happen later, in turn.
class PrivateKeychain final : public MTLSKeychain {
public:
    explicit PrivateKeychain(const std::string& named);
    ~PrivateKeychain() override;

    void lockKeychain() override;
    void resetKeychainFile() override;
    std::optional<platform::http::ClientIdentity> getIdentity(platform::ByteView certificate) override;
    platform::Result<platform::http::ClientIdentity> importIdentity(const std::string& pkcs12Named,
                                                                    const platform::SecretBytes& password,
                                                                    const platform::Bundle& fromBundle) override;

private:
    void unlock();

    const std::filesystem::path path_;
    std::unique_ptr<ClientIdentityFile> unlocked_; // on the queue only; null while locked
    platform::Queue queue_{"PrivateKeychain"};     // last, so that it ends first
};

} // namespace kestovane
