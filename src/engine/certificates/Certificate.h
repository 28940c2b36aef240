#pragma once
// The ML-DSA-87 certificates with which a server proves who it is, on top of what TLS verifies. The HTTP
// client's response check reads them from the connection; any thread may.

#include "platform/Bytes.h"
#include "platform/Clock.h"
#include "platform/Error.h"

#include <filesystem>
#include <memory>

namespace engine::certificates {

using platform::Bytes;
using platform::ByteView;
using platform::Result;

/// id-ml-dsa-87, as dotted text.
inline constexpr std::string_view mlDSA87 = "2.16.840.1.101.3.4.3.19";

class Certificate {
public:
    /// One that was not read: every check of it fails.
    Certificate() = default;

    /// Whether an issuer's signature of it has been verified.
    bool verified() const { return verified_; }
    const std::string& commonName() const { return fields().commonName; }
    /// Empty when the certificate has none.
    const Bytes& subjectKeyIdentifier() const { return fields().subjectKeyIdentifier; }
    const Bytes& authorityKeyIdentifier() const { return fields().authorityKeyIdentifier; }
    /// Whether it may issue others.
    bool isAuthority() const { return fields().isAuthority; }

    Result<Bytes> GetPublicKeyRaw() const;
    /// Whether its issuer signed with this algorithm, given as a dotted object identifier.
    bool MatchAlgorithm(std::string_view identifier) const;
    /// Checks the validity dates; both boundary instants are valid.
    Result<> IsValid(platform::Date now) const;
    /// Checks that this certificate's key has signed `child`, and marks the child verified.
    Result<> VerifyLeaf(Certificate& child, platform::Date now) const;

    friend Result<Certificate> ParseCert(ByteView der);

private:
    struct Fields {
        Bytes toBeSigned, signature, publicKey;
        std::string algorithm;
        std::string commonName;
        Bytes subjectKeyIdentifier, authorityKeyIdentifier;
        std::int64_t notBefore = 0, notAfter = 0; // Unix seconds
        bool isAuthority = false;
    };
    const Fields& fields() const;

    std::shared_ptr<const Fields> fields_;
    bool verified_ = false;
};

Result<Certificate> ParseCert(ByteView der);
Result<Certificate> LoadCert(const std::filesystem::path& pemFile);
Result<Certificate> LoadCertFromString(std::string_view pem);

} // namespace engine::certificates
