/*
 * Makes X.509 certificates with their keys and keeps the two roots in a folder as PEM files.
 * issue() does the making: it fills in a certificate, then signs it with the issuer's key or, for
 * a root, with its own. Authority::make() calls it once for each root, and save() and load() move
 * the pairs to and from disk. OpenSSL objects are held by smart pointers with their matching free
 * functions, so early returns release them.
 */
#include "peer/authority/Authority.h"

#include "platform/Bytes.h"

#include <arpa/inet.h>
#include <cstdio>
#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>

namespace peer {

using platform::fail;
using platform::Result;

namespace {

// Takes the oldest queued error, then empties the queue so that later failures don't report
// leftovers of this one.
platform::Error libraryError(std::string_view what) {
    char text[256] = "";
    ERR_error_string_n(ERR_get_error(), text, sizeof text);
    ERR_clear_error();
    return platform::wrap(what, platform::Error(text));
}

// If generation fails the pointer holds null, which issue() checks for.
std::shared_ptr<EVP_PKEY> makeKey(KeyKind kind) {
    EVP_PKEY* key = kind == KeyKind::p256 ? EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256")
                                          : EVP_PKEY_Q_keygen(nullptr, nullptr, "ML-DSA-87");
    return {key, EVP_PKEY_free};
}

// The value is in the syntax of OpenSSL's configuration files. Values such as "hash" and "keyid"
// are worked out from the two certificates in the context, so these must already have their keys.
bool addExtension(X509* certificate, X509* issuer, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx_nodb(&context);
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str());
    bool added = extension && X509_add_ext(certificate, extension, -1) == 1;
    // X509_add_ext stores a copy, so this one is freed whether or not it was added; null is fine
    // here.
    X509_EXTENSION_free(extension);
    return added;
}

std::string alternativeNames(const std::vector<std::string>& names) {
    std::string text;
    for (const std::string& name : names) {
        // Room for the larger, IPv6 form; just the success of the parsing matters.
        unsigned char address[16];
        bool isAddress =
            inet_pton(AF_INET, name.c_str(), address) == 1 || inet_pton(AF_INET6, name.c_str(), address) == 1;
        text += (text.empty() ? "" : ",") + std::string(isAddress ? "IP:" : "DNS:") + name;
    }
    return text;
}

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

// Uses open() because fopen() can't set the permissions of a new file. An existing file is
// emptied.
File openNew(const std::filesystem::path& path, mode_t mode) {
    int descriptor = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, mode);
    return {descriptor < 0 ? nullptr : ::fdopen(descriptor, "w"), std::fclose};
}

Result<> saveIdentity(const Identity& identity, const std::filesystem::path& folder, const std::string& name) {
    // The key is for its owner alone, while clients may read the certificate. Both files are
    // opened before either is written.
    File key = openNew(folder / (name + ".key"), 0600), certificate = openNew(folder / (name + ".pem"), 0644);
    if (!key || !certificate) return fail(platform::lastPosixError("write " + (folder / name).string()));
    // No cipher is given, so loadIdentity() needs no password to read the key.
    if (PEM_write_PrivateKey(key.get(), identity.key.get(), nullptr, nullptr, 0, nullptr, nullptr) != 1 ||
        PEM_write_X509(certificate.get(), identity.certificate.get()) != 1)
        return fail(libraryError("write " + (folder / name).string()));
    return {};
}

Result<Identity> loadIdentity(const std::filesystem::path& folder, const std::string& name) {
    File key{std::fopen((folder / (name + ".key")).c_str(), "r"), std::fclose};
    File certificate{std::fopen((folder / (name + ".pem")).c_str(), "r"), std::fclose};
    if (!key || !certificate) return fail(platform::lastPosixError("read " + (folder / name).string()));
    Identity identity{{PEM_read_PrivateKey(key.get(), nullptr, nullptr, nullptr), EVP_PKEY_free},
                      {PEM_read_X509(certificate.get(), nullptr, nullptr, nullptr), X509_free}};
    // A file that opens but doesn't parse leaves a null pointer, which is caught here.
    if (!identity.key || !identity.certificate) return fail(libraryError("read " + (folder / name).string()));
    return identity;
}

} // namespace

std::string Identity::pem() const {
    std::unique_ptr<BIO, int (*)(BIO*)> target(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(target.get(), certificate.get());
    char* text = nullptr;
    long length = BIO_get_mem_data(target.get(), &text);
    // The text belongs to the BIO and has no terminating zero, so it is copied by length before
    // the BIO is freed.
    return std::string(text, static_cast<std::size_t>(length));
}

Result<Identity> issue(const CertificateOptions& options, const Identity* issuer) {
    // With sameKey the new certificate shares the existing key, so a renewed certificate keeps its
    // public key.
    Identity identity{options.sameKey ? options.sameKey : makeKey(options.key), {X509_new(), X509_free}};
    X509* certificate = identity.certificate.get();
    if (!identity.key || !certificate) return fail(libraryError("make key"));
    // Without an issuer this refers to the identity being made, so its name and key identifier are
    // read back from the same certificate below.
    const Identity& signer = issuer ? *issuer : identity;

    // Shifting the random number right by one clears the top bit, so the serial number fits eight
    // bytes as a positive ASN.1 integer.
    std::uint64_t serial = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial);
    X509_NAME* subject = X509_get_subject_name(certificate);
    // The order matters for self-signed certificates: the subject must be set before it is copied
    // as the issuer, the public key before it is hashed, and the subject key identifier before the
    // authority key identifier refers to it. The first step that fails skips the rest.
    bool filled = X509_set_version(certificate, X509_VERSION_3) &&
                  ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), serial >> 1) &&
                  X509_NAME_add_entry_by_NID(subject, NID_commonName, MBSTRING_UTF8,
                                             reinterpret_cast<const unsigned char*>(options.commonName.data()),
                                             static_cast<int>(options.commonName.size()), -1, 0) &&
                  X509_set_issuer_name(certificate, X509_get_subject_name(signer.certificate.get())) &&
                  ASN1_TIME_set(X509_getm_notBefore(certificate), options.notBefore) &&
                  ASN1_TIME_set(X509_getm_notAfter(certificate), options.notAfter) &&
                  X509_set_pubkey(certificate, identity.key.get()) &&
                  addExtension(certificate, signer.certificate.get(), NID_basic_constraints,
                               options.isAuthority ? "critical,CA:TRUE" : "critical,CA:FALSE") &&
                  addExtension(certificate, signer.certificate.get(), NID_key_usage,
                               options.isAuthority ? "critical,keyCertSign,cRLSign" : "critical,digitalSignature") &&
                  addExtension(certificate, signer.certificate.get(), NID_subject_key_identifier, "hash") &&
                  addExtension(certificate, signer.certificate.get(), NID_authority_key_identifier, "keyid:always") &&
                  (options.names.empty() || addExtension(certificate, signer.certificate.get(), NID_subject_alt_name,
                                                         alternativeNames(options.names)));
    // The signer's key decides, not the new one: ML-DSA takes the whole message itself and accepts
    // no separate digest, while a P-256 key signs a SHA-256 hash.
    const EVP_MD* digest = EVP_PKEY_is_a(signer.key.get(), "ML-DSA-87") ? nullptr : EVP_sha256();
    // Signing comes last because the signature covers all the fields above.
    if (!filled || X509_sign(certificate, signer.key.get(), digest) <= 0) return fail(libraryError("make certificate"));
    return identity;
}

Result<Authority> Authority::make() {
    auto tlsRoot = issue({.commonName = "Tellun test servers", .isAuthority = true});
    auto pinnedRoot = issue({.commonName = "Tellun signed responses", .key = KeyKind::mlDsa87, .isAuthority = true});
    if (!tlsRoot) return fail(tlsRoot.error());
    if (!pinnedRoot) return fail(pinnedRoot.error());
    return Authority{*tlsRoot, *pinnedRoot};
}

Result<> Authority::save(const std::filesystem::path& folder) const {
    std::error_code error;
    // The error is left unread: if the folder can't be made, opening the files in it fails and is
    // reported.
    std::filesystem::create_directories(folder, error);
    // The names must match those in load().
    if (auto saved = saveIdentity(tlsRoot, folder, "tls-root"); !saved) return saved;
    return saveIdentity(pinnedRoot, folder, "pinned-root");
}

Result<Authority> Authority::load(const std::filesystem::path& folder) {
    auto tlsRoot = loadIdentity(folder, "tls-root"), pinnedRoot = loadIdentity(folder, "pinned-root");
    if (!tlsRoot) return fail(tlsRoot.error());
    if (!pinnedRoot) return fail(pinnedRoot.error());
    return Authority{*tlsRoot, *pinnedRoot};
}

} // namespace peer
