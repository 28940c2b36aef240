/*
 * Turns a certificate, its private key and its chain from PKCS#12 bytes into OpenSSL objects, and
 * from there into PKCS#12 again or into PEM text for HTTP. `read` first decodes the container,
 * then opens it with the password and gives the parts to shared pointers. The other methods only
 * read those parts. `read` and `write` empty OpenSSL's error queue for the thread, so that their
 * failures don't show up in later calls.
 */
#include "KRSecurity/ClientIdentityFile.h"

#include "platform/store/Keychain.h"

#include <algorithm>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>

namespace kestovane {

using platform::Bytes;
using platform::ByteView;
using platform::fail;
using platform::Result;
using platform::SecretBytes;
using namespace platform::store;

namespace {

using Pkcs12 = std::unique_ptr<PKCS12, decltype(&PKCS12_free)>;
using Memory = std::unique_ptr<BIO, decltype(&BIO_free)>;

constexpr int iterations = 100'000; // what each guess of a password costs

/// A library context that also knows the old ciphers, which the rest of the process does without.
OSSL_LIB_CTX* contextWithOldCiphers() {
    // Made once, at the first use, and kept for the life of the process.
    static OSSL_LIB_CTX* const context = [] {
        OSSL_LIB_CTX* made = OSSL_LIB_CTX_new();
        // Has to be named: once a provider is loaded by hand, OpenSSL no longer adds the default
        // one by itself.
        OSSL_PROVIDER_load(made, "default");
        OSSL_PROVIDER_load(made, "legacy"); // without it, only newer files can be read
        return made;
    }();
    return context;
}

SecretBytes asText(const SecretBytes& password) {
    SecretBytes text;
    // Room for the closing zero as well, so that the password isn't moved to a second buffer while
    // the text grows.
    text.reserve(password.size() + 1);
    text.assign(password.begin(), password.end());
    text.push_back(0);
    return text;
}
const char* characters(const SecretBytes& text) { return reinterpret_cast<const char*>(text.data()); }

// The view points into the memory of the BIO and is good only as long as that lives and isn't
// written to.
ByteView contentOf(BIO* memory) {
    char* data = nullptr;
    const long size = BIO_get_mem_data(memory, &data);
    return {reinterpret_cast<const std::uint8_t*>(data), static_cast<std::size_t>(size)};
}

} // namespace

Result<ClientIdentityFile> ClientIdentityFile::read(ByteView file, const SecretBytes& password) {
    // The object is made beforehand because it carries the library context into the decoding and
    // the parsing.
    PKCS12* read = PKCS12_init_ex(NID_pkcs7_data, contextWithOldCiphers(), nullptr);
    const std::uint8_t* data = file.data();
    // Moves `data` forward, hence the local copy. On failure it frees the object it was given, so
    // ownership is taken only afterwards.
    if (!d2i_PKCS12(&read, &data, static_cast<long>(file.size()))) {
        ERR_clear_error();
        return fail(keychainError(notReadable));
    }
    const Pkcs12 content(read, PKCS12_free);

    EVP_PKEY* key = nullptr;
    X509* certificate = nullptr;
    STACK_OF(X509)* chain = nullptr;
    const bool isParsed = PKCS12_parse(content.get(), characters(asText(password)), &key, &certificate, &chain) == 1;
    // Has to be read before the queue is cleared. A wrong password shows as a checksum that
    // doesn't match.
    const bool isRefused = ERR_GET_REASON(ERR_peek_last_error()) == PKCS12_R_MAC_VERIFY_FAILURE;
    ERR_clear_error();
    ClientIdentityFile identity;
    // The parts get their owners before any return below, so they are freed on each way out. Null
    // is fine, as the free functions ignore it.
    identity.key_ = {key, EVP_PKEY_free};
    identity.certificate_ = {certificate, X509_free};
    if (chain) identity.chain_ = {chain, [](STACK_OF(X509) * owned) { sk_X509_pop_free(owned, X509_free); }};
    if (!isParsed) return fail(keychainError(isRefused ? std::int64_t(keychainAuthenticationFailed) : notReadable));
    // A file can be opened and still hold only certificates, or only a key.
    if (!key || !certificate) return fail(keychainError(noIdentity));
    return identity;
}

Result<Bytes> ClientIdentityFile::write(const SecretBytes& password) const {
    const Pkcs12 content(PKCS12_create(characters(asText(password)), nullptr, key_.get(), certificate_.get(),
                                       chain_.get(), 0, 0, iterations, iterations, 0),
                         PKCS12_free);
    std::uint8_t* data = nullptr;
    // Allocates the buffer itself because `data` is null. The -1 lets one test cover a failed
    // creation and a failed encoding.
    const int size = content ? i2d_PKCS12(content.get(), &data) : -1;
    ERR_clear_error();
    if (size < 0) return fail(keychainError(keychainFailure));
    Bytes file(data, data + size);
    OPENSSL_free(data);
    return file;
}

bool ClientIdentityFile::isFor(ByteView certificate) const {
    std::uint8_t* data = nullptr;
    const int size = i2d_X509(certificate_.get(), &data);
    // The size is tested first, since a negative one would become a huge length in the cast.
    const bool isSame = size >= 0 && std::ranges::equal(certificate, ByteView(data, static_cast<std::size_t>(size)));
    OPENSSL_free(data);
    return isSame;
}

platform::http::ClientIdentity ClientIdentityFile::identity() const {
    const Memory certificates(BIO_new(BIO_s_mem()), BIO_free);
    PEM_write_bio_X509(certificates.get(), certificate_.get());
    // The identity's own certificate comes first, then its chain. Without a chain the count is -1,
    // and the loop doesn't run.
    for (int i = 0; i < sk_X509_num(chain_.get()); ++i)
        PEM_write_bio_X509(certificates.get(), sk_X509_value(chain_.get(), i));
    const Memory key(BIO_new(BIO_s_secmem()), BIO_free); // wiped when it is released
    // Written without a cipher, which is why it goes to secure memory.
    PEM_write_bio_PrivateKey(key.get(), key_.get(), nullptr, nullptr, 0, nullptr, nullptr);
    const ByteView text = contentOf(key.get());
    // Both texts are copied here, because the buffers are released on return.
    return {std::string(platform::textOf(contentOf(certificates.get()))), SecretBytes(text.begin(), text.end())};
}

} // namespace kestovane
