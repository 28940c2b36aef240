#pragma once
// Certificates for the servers of the tests: ordinary ones for TLS, and ML-DSA-87 ones for signed responses.

#include "platform/Error.h"

#include <filesystem>
#include <memory>
#include <openssl/x509.h>
#include <optional>
#include <string>
#include <vector>

namespace peer {

/// A certificate with its private key. Copies share both.
struct Identity {
    std::shared_ptr<EVP_PKEY> key;
    std::shared_ptr<X509> certificate;

    std::string pem() const;
};

enum class KeyKind { p256, mlDsa87 };

struct CertificateOptions {
    std::string commonName;
    KeyKind key = KeyKind::p256;
    bool isAuthority = false;
    std::vector<std::string> names{}; // DNS names and IP addresses that it is valid for
    std::int64_t notBefore = 1'577'836'800; // 2020
    std::int64_t notAfter = 4'102'444'800;  // 2100
    std::shared_ptr<EVP_PKEY> sameKey{};    // of the certificate that this one follows; otherwise a new one is made
};

/// Makes a key and a certificate for it; without an issuer, a self-signed one.
platform::Result<Identity> issue(const CertificateOptions&, const Identity* issuer = nullptr);

/// The two roots that clients trust: one in their store for TLS, the other one pinned.
struct Authority {
    Identity tlsRoot;
    Identity pinnedRoot;

    static platform::Result<Authority> make();
    /// The folder has "tls-root.pem" and "pinned-root.pem" for clients, and the keys beside them.
    platform::Result<> save(const std::filesystem::path& folder) const;
    static platform::Result<Authority> load(const std::filesystem::path& folder);
};

} // namespace peer
