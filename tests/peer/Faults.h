#pragma once
// Everything that a server can be told to do wrong, for all of its services.

#include "coding/Enum.h"

#include <optional>
#include <string>

namespace peer {

/// What is wrong with the certificates that vouch for signed responses.
/// `expiredTwins` harm nobody: the server's old certificate and its issuer's are sent beside those in force.
CODING_ENUM_NAMES(CertificateFault, none, onlyLeaf, unlinked, expiredIntermediate, otherName, otherLetterCase,
                  foreignRoot, leafAsIssuer, expiredTwins)

struct Faults {
    // Connections
    bool silentHandshake = false; // TCP accepts, TLS never answers
    bool classicalOnly = false;   // no post-quantum key exchange
    CertificateFault certificates = CertificateFault::none;

    // Responses
    bool silent = false; // takes the request, never answers
    std::optional<std::int64_t> delayMilliseconds{};
    std::optional<int> status{};
    std::optional<std::string> location{}; // of a redirect
    std::optional<std::string> body{};    // correctly signed
    std::optional<std::int64_t> length{}; // pads the body with blanks up to this many bytes
    std::optional<std::string> contentEncoding{};
    bool cutBody = false; // hangs up in the middle
    bool withoutHash = false;
    bool withoutSignature = false;
    bool unpaddedHash = false;
    bool alteredBody = false; // after signing
    bool wrongSignature = false;

    // Sessions
    bool shortCurveKey = false;
    bool shortCipherText = false;

    CODING_RECORD(Faults, silentHandshake, classicalOnly, certificates, silent, delayMilliseconds, status, location,
                  body, length, contentEncoding, cutBody, withoutHash, withoutSignature, unpaddedHash, alteredBody,
                  wrongSignature, shortCurveKey, shortCipherText)
};

} // namespace peer
