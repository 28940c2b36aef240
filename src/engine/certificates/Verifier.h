#pragma once
// Signature algorithms by their object identifier.

#include "platform/Bytes.h"
#include "platform/Error.h"

namespace engine::certificates {

class Verifier {
public:
    virtual ~Verifier() = default;
    virtual platform::Result<> Verify(platform::ByteView publicKey, platform::ByteView message,
                                      platform::ByteView signature) const = 0;
};

/// Pure ML-DSA-87 (FIPS 204) with an empty context string.
class MLDSA87Scheme final : public Verifier {
public:
    platform::Result<> Verify(platform::ByteView publicKey, platform::ByteView message,
                              platform::ByteView signature) const override;
};

/// Null for an algorithm that certificates may not use.
const Verifier* verifierFor(std::string_view objectIdentifier);

} // namespace engine::certificates
