/*
 * Turns DER or PEM into one immutable set of fields and answers later questions from those fields
 * alone, with no OpenSSL object kept. Both PEM loaders end in ParseCert, which is where the fields
 * are filled in. Copies of a certificate share the fields, while the verified mark belongs to each
 * copy. VerifyLeaf is called on the issuer and sets that mark on the child it is given, after the
 * child's dates, algorithm and signature have passed.
 */
#include "engine/certificates/Certificate.h"

#include "engine/certificates/Verifier.h"
#include "platform/Bytes.h"

#include <cmath>
#include <fstream>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <sstream>

namespace engine::certificates {

using platform::fail;

namespace {

using X509Pointer = std::unique_ptr<X509, void (*)(X509*)>;

// The bytes are copied because the string belongs to the X509 object, which ParseCert frees on
// return. Null, as for an absent key identifier, becomes empty.
Bytes bytesOf(const ASN1_STRING* value) {
    if (!value) return {};
    const unsigned char* data = ASN1_STRING_get0_data(value);
    return Bytes(data, data + ASN1_STRING_length(value));
}

// The final 1 asks OpenSSL for digits even where it knows a name, so that the text can be compared
// with mlDSA87. OBJ_obj2txt returns the full length even when it had to cut the text, so 128 or
// more means truncated and gives "".
std::string dottedText(const ASN1_OBJECT* object) {
    char text[128] = "";
    int length = OBJ_obj2txt(text, sizeof text, object, 1);
    return length > 0 && length < int(sizeof text) ? text : "";
}

/// The last one, when a subject has several.
std::string commonNameOf(const X509* certificate) {
    const X509_NAME* subject = X509_get_subject_name(certificate);
    int place = -1;
    // Each search starts after the index it is given, and -1 starts at the beginning. With common
    // names at 1 and 3, place becomes 1, then 3, and the next search returns -1 and ends the loop.
    for (int next = -1; (next = X509_NAME_get_index_by_NID(subject, NID_commonName, next)) >= 0;) place = next;
    if (place < 0) return "";
    unsigned char* text = nullptr;
    int length = ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, place)));
    // The length comes from OpenSSL, not from a terminator, so a zero byte inside the name does
    // not shorten it. A failed conversion has a negative length and gives an empty name.
    std::string name(reinterpret_cast<char*>(text), static_cast<std::size_t>(std::max(length, 0)));
    OPENSSL_free(text);
    return name;
}

Result<std::int64_t> secondsOf(const ASN1_TIME* time) {
    tm parts{};
    if (!ASN1_TIME_to_tm(time, &parts)) return fail("malformed validity date");
    // timegm reads the parts as UTC, as certificates state them; mktime would shift them by the
    // local time zone.
    return std::int64_t(timegm(&parts));
}

} // namespace

// A default-constructed certificate has no fields, so the getters read one shared empty set
// instead of a null pointer.
const Certificate::Fields& Certificate::fields() const {
    static const Fields none;
    return fields_ ? *fields_ : none;
}

Result<Certificate> ParseCert(ByteView der) {
    const unsigned char* position = der.data();
    X509Pointer read(d2i_X509(nullptr, &position, static_cast<long>(der.size())), X509_free);
    ERR_clear_error();
    if (!read) return fail("malformed certificate");
    // d2i_X509 moves position past what it has read. If 4 bytes follow a certificate of 1000,
    // position stops at 1000 of 1004 and the input is refused.
    if (position != der.data() + der.size()) return fail("trailing data after certificate");
    if (X509_get_version(read.get()) == X509_VERSION_1) return fail("certificate without a version");

    auto fields = std::make_shared<Certificate::Fields>();
    unsigned char* toBeSigned = nullptr;
    // The issuer's signature covers exactly this part, so VerifyLeaf needs its encoding. OpenSSL
    // allocates the buffer because the pointer starts as null. If encoding fails, toBeSigned stays
    // empty and VerifyLeaf refuses the certificate.
    int length = i2d_re_X509_tbs(read.get(), &toBeSigned);
    if (length > 0) fields->toBeSigned.assign(toBeSigned, toBeSigned + length);
    OPENSSL_free(toBeSigned);

    const ASN1_BIT_STRING* signature = nullptr;
    X509_get0_signature(&signature, nullptr, read.get());
    fields->signature = bytesOf(signature);
    const ASN1_OBJECT* algorithm = nullptr;
    X509_ALGOR_get0(&algorithm, nullptr, nullptr, X509_get0_tbs_sigalg(read.get()));
    fields->algorithm = dottedText(algorithm);
    fields->publicKey = bytesOf(X509_get0_pubkey_bitstr(read.get()));
    fields->commonName = commonNameOf(read.get());
    fields->subjectKeyIdentifier = bytesOf(X509_get0_subject_key_id(read.get()));
    fields->authorityKeyIdentifier = bytesOf(X509_get0_authority_key_id(read.get()));
    fields->isAuthority = X509_check_ca(read.get()) == 1; // others are guesses at certificates without extensions
    auto notBefore = secondsOf(X509_get0_notBefore(read.get()));
    auto notAfter = secondsOf(X509_get0_notAfter(read.get()));
    // OpenSSL's error queue belongs to the thread and would mislead its next user, so it is
    // emptied before either date can cause a return.
    ERR_clear_error();
    if (!notBefore) return fail(notBefore.error());
    if (!notAfter) return fail(notAfter.error());
    fields->notBefore = *notBefore;
    fields->notAfter = *notAfter;

    Certificate certificate;
    certificate.fields_ = std::move(fields);
    return certificate;
}

Result<Bytes> Certificate::GetPublicKeyRaw() const {
    if (fields().publicKey.empty()) return fail("certificate not parsed fully no public key");
    return fields().publicKey;
}

// A certificate that was never read matches nothing, not even an empty identifier.
bool Certificate::MatchAlgorithm(std::string_view identifier) const {
    return fields_ && fields_->algorithm == identifier;
}

Result<> Certificate::IsValid(platform::Date now) const {
    if (!fields_) return fail("certificate not parsed");
    // The clock has fractions: with notAfter at 1000, the time 1000.0 still passes and 1000.5 does
    // not.
    if (now.secondsSince1970 < double(fields_->notBefore)) return fail("certificate validty period with future date");
    if (now.secondsSince1970 > double(fields_->notAfter)) return fail("certificate validty period is over");
    return {};
}

Result<> Certificate::VerifyLeaf(Certificate& child, platform::Date now) const {
    // This must come first: it also refuses a child without fields, which the lines below
    // dereference. Whether this certificate may issue others is for the caller to check, as
    // VerifyChain does.
    if (auto valid = child.IsValid(now); !valid) return valid;
    if (!child.MatchAlgorithm(mlDSA87)) return fail("only support for ML-DSA 87 certificates in pqs setup");
    Result<Bytes> key = GetPublicKeyRaw();
    if (!key) return fail(key.error());
    if (child.fields_->toBeSigned.empty()) return fail("certificate not parsed no raw data");
    if (child.fields_->signature.empty()) return fail("certificate not parsed no signature");
    if (auto valid = verifierFor(mlDSA87)->Verify(*key, child.fields_->toBeSigned, child.fields_->signature); !valid)
        return valid;
    child.verified_ = true;
    return {};
}

// MARK: PEM

namespace {

// Reads the first PEM block only. The BIO reads straight from the memory of `pem` without copying
// it.
Result<Bytes> loadDERFromBytes(std::string_view pem, std::string_view expectedType) {
    std::unique_ptr<BIO, int (*)(BIO*)> source(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
    char *type = nullptr, *header = nullptr;
    unsigned char* data = nullptr;
    long length = 0;
    bool found = source && PEM_read_bio(source.get(), &type, &header, &data, &length) == 1;
    ERR_clear_error();
    if (!found) return fail("no PEM block found");
    Bytes der(data, data + length);
    std::string foundType(type);
    // PEM_read_bio allocated all three parts, so they are freed before the type check can return;
    // what is still needed has been copied.
    for (void* part : {static_cast<void*>(type), static_cast<void*>(header), static_cast<void*>(data)})
        OPENSSL_free(part);
    if (foundType != expectedType)
        return fail("expected PEM type \"" + std::string(expectedType) + "\", got \"" + foundType + "\"");
    return der;
}

Result<Bytes> loadDER(const std::filesystem::path& file, std::string_view expectedType) {
    std::ifstream stream(file, std::ios::binary);
    std::ostringstream text;
    // Inserting a stream buffer that yields no characters sets the fail bit, so an empty file ends
    // here and not at the PEM check.
    if (!stream || !(text << stream.rdbuf())) return fail("reading " + file.string(), platform::lastPosixError(""));
    Result<Bytes> der = loadDERFromBytes(text.view(), expectedType);
    if (!der) return fail("load " + file.string(), der.error());
    return der;
}

Result<Certificate> parse(const Result<Bytes>& der) {
    if (!der) return fail(der.error());
    return ParseCert(*der);
}

} // namespace

Result<Certificate> LoadCert(const std::filesystem::path& pemFile) { return parse(loadDER(pemFile, "CERTIFICATE")); }
Result<Certificate> LoadCertFromString(std::string_view pem) { return parse(loadDERFromBytes(pem, "CERTIFICATE")); }

} // namespace engine::certificates
