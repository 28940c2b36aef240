/*
 * Issues the certificates of one server and keeps a set for each fault. A set holds two chains:
 * one for the TLS handshake, and an ML-DSA-87 one under the pinned root for signing responses,
 * which is sent behind the first. The faults spoil only the signing chain, so the handshake's own
 * certificates are made alike for all of them.
 */
#include "peer/ServerIdentity.h"

namespace peer {

using platform::fail;
using platform::Result;

bool ServerIdentity::useIn(SSL_CTX* context) const {
    // Keeps OpenSSL from adding certificates of its own accord; clients should see just the chain
    // listed here, gaps included.
    SSL_CTX_set_mode(context, SSL_MODE_NO_AUTO_CHAIN);
    bool taken =
        SSL_CTX_use_certificate(context, tls.certificate.get()) && SSL_CTX_use_PrivateKey(context, tls.key.get());
    for (const Identity& further : furtherCertificates)
        taken = taken && SSL_CTX_add1_chain_cert(context, further.certificate.get());
    return taken;
}

ServerIdentities::ServerIdentities(Authority authority, std::string hostname, std::vector<std::string> addresses)
    : authority_(std::move(authority)), hostname_(std::move(hostname)), addresses_(std::move(addresses)) {}

// The lock is held while certificates are made, so connections that ask at once share one set. A
// failure isn't stored, and the next call tries again.
Result<ServerIdentity> ServerIdentities::get(CertificateFault fault) {
    std::lock_guard guard(mutex_);
    if (auto found = made_.find(fault); found != made_.end()) return found->second;
    auto identity = make(fault);
    if (identity) made_.emplace(fault, *identity);
    return identity;
}

Result<ServerIdentity> ServerIdentities::make(CertificateFault fault) const {
    std::optional<platform::Error> error;
    // On failure this notes the error and returns an empty identity. Check `error` before using
    // the result as an issuer.
    auto certificate = [&](CertificateOptions options, const Identity* issuer) {
        auto identity = issue(options, issuer);
        if (!identity) error = identity.error();
        return identity.value_or(Identity{});
    };
    std::vector<std::string> names = addresses_;
    names.push_back(hostname_);
    Identity tlsIssuer = certificate({.commonName = "TLS intermediate", .isAuthority = true}, &authority_.tlsRoot);
    if (error) return fail(*error);
    Identity tls = certificate({.commonName = hostname_, .names = names}, &tlsIssuer);

    Identity root = authority_.pinnedRoot;
    if (fault == CertificateFault::foreignRoot)
        root = certificate({.commonName = "foreign", .key = KeyKind::mlDsa87, .isAuthority = true}, nullptr);
    if (error) return fail(*error);
    CertificateOptions intermediate{.commonName = "Signing intermediate", .key = KeyKind::mlDsa87, .isAuthority = true};
    if (fault == CertificateFault::expiredIntermediate) intermediate.notAfter = intermediate.notBefore + 1;
    Identity issuer = certificate(intermediate, &root);
    if (error) return fail(*error);

    CertificateOptions leaf{.commonName = hostname_, .key = KeyKind::mlDsa87};
    if (fault == CertificateFault::otherName) leaf.commonName = "other." + hostname_;
    // Flipping bit 0x20 changes the case of an ASCII letter: 'v' (0x76) becomes 'V' (0x56). The
    // host name has to begin with a letter.
    if (fault == CertificateFault::otherLetterCase) leaf.commonName[0] = static_cast<char>(leaf.commonName[0] ^ 0x20);
    ServerIdentity identity{tls, {tlsIssuer}, {}};
    auto& sent = identity.furtherCertificates;
    if (fault == CertificateFault::leafAsIssuer) {
        // The holder of another server's key vouches for a certificate of this name.
        Identity other = certificate({.commonName = "other." + hostname_, .key = KeyKind::mlDsa87}, &issuer);
        if (error) return fail(*error);
        identity.signer = certificate(leaf, &other);
        sent.insert(sent.end(), {identity.signer, other, issuer});
    } else if (fault == CertificateFault::unlinked) {
        // The root signs the leaf directly, so the intermediate sent along is not its issuer.
        identity.signer = certificate(leaf, &root);
        sent.insert(sent.end(), {identity.signer, issuer});
    } else {
        identity.signer = certificate(leaf, &issuer);
        sent.push_back(identity.signer);
        if (fault == CertificateFault::expiredTwins) {
            // Changed only after the good leaf was issued, which stays the signer. The
            // intermediate's twin has the same key as the good one, so the leaf's signature fits
            // both and only the dates tell them apart. The order sent is good leaf, expired leaf,
            // expired intermediate, good intermediate.
            leaf.notAfter = intermediate.notAfter = leaf.notBefore + 1;
            intermediate.sameKey = issuer.key;
            sent.push_back(certificate(leaf, &issuer));
            sent.push_back(certificate(intermediate, &root));
        }
        if (fault != CertificateFault::onlyLeaf) sent.push_back(issuer);
    }
    if (error) return fail(*error);
    return identity;
}

} // namespace peer
