#pragma once

#include "platform/Bytes.h"
#include "platform/Error.h"
#include "platform/http/ClientIdentity.h"

#include <openssl/x509.h>

namespace kestovane {

/// A certificate with its private key, as PKCS#12 files carry them. Copies share both.
class ClientIdentityFile {
public:
    /// What a failure's code is besides those of the keychain.
    enum Status : std::int64_t { noIdentity = 0, notReadable = -26275 };

    /// The first identity of a file. Old files, enciphered with what is no longer used, are read as well. A wrong
    /// password fails with the keychain's status for it.
    static platform::Result<ClientIdentityFile> read(platform::ByteView file, const platform::SecretBytes& password);
    platform::Result<platform::Bytes> write(const platform::SecretBytes& password) const;

    /// Whether this is the identity of a certificate, given as DER.
    bool isFor(platform::ByteView certificate) const;
    platform::http::ClientIdentity identity() const;

private:
    std::shared_ptr<EVP_PKEY> key_;
    std::shared_ptr<X509> certificate_;
    std::shared_ptr<STACK_OF(X509)> chain_; // null when the certificate came alone
};

} // namespace kestovane
