/*
 * Checks ML-DSA-87 signatures through OpenSSL's EVP interface, and finds the scheme for a dotted
 * identifier. Callers get a scheme from verifierFor and hand it the raw key, the message and the
 * signature; it keeps no state between calls.
 */
#include "engine/certificates/Verifier.h"

#include "engine/certificates/Certificate.h"

#include <memory>
#include <openssl/err.h>
#include <openssl/evp.h>

namespace engine::certificates {

using platform::fail;

platform::Result<> MLDSA87Scheme::Verify(platform::ByteView publicKey, platform::ByteView message,
                                         platform::ByteView signature) const {
    std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key(
        EVP_PKEY_new_raw_public_key_ex(nullptr, "ML-DSA-87", nullptr, publicKey.data(), publicKey.size()),
        EVP_PKEY_free);
    std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // No parameters: that is what makes it the pure scheme with an empty context.
    bool ready = key && context &&
                 EVP_DigestVerifyInit_ex(context.get(), nullptr, nullptr, nullptr, nullptr, key.get(), nullptr) == 1;
    // EVP_DigestVerify gives 0 for a wrong signature and may give a negative number for other
    // errors, so only 1 counts as valid.
    bool valid = ready && EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                                           message.size()) == 1;
    ERR_clear_error();
    if (!key) return fail("invalid ML-DSA-87 public key");
    if (!ready) return fail("ML-DSA-87 is not available");
    if (!valid) return fail("mldsa signature not valid");
    return {};
}

// The scheme is static: the pointer stays good between calls, and the caller must not delete it.
const Verifier* verifierFor(std::string_view objectIdentifier) {
    static const MLDSA87Scheme scheme;
    return objectIdentifier == mlDSA87 ? &scheme : nullptr;
}

} // namespace engine::certificates
