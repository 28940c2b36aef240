#pragma once
// The ciphers of the data plane, behind one interface.

#include "platform/Bytes.h"
#include "platform/Error.h"

#include <memory>

namespace engine::crypto {

using platform::ByteView;

/// The data-plane cipher as the control plane numbers it; other numbers may arrive and are refused.
enum class Algorithm : int {
    aegis256X2 = 0,
    chaCha20Poly1305 = 1,
};

/// A cipher with its key. Holds no state between calls: any number of threads may use it at once, and no
/// call allocates in the long run. The key is overwritten when the cipher is released.
///
/// Input and output are either the same place or don't overlap.
class AEAD {
public:
    static constexpr std::size_t overhead = 16; // the tag

    virtual ~AEAD() = default;
    virtual std::size_t nonceSize() const noexcept = 0;

    /// Writes the ciphertext and the tag: plaintext.size() + overhead bytes. False when the cipher could not
    /// be run (out of memory); what was written is then void.
    [[nodiscard]] virtual bool seal(std::uint8_t* sealed, const std::uint8_t* nonce, ByteView plaintext,
                                    ByteView additionalData) const noexcept = 0;

    /// Writes sealed.size() - overhead bytes. False when `sealed` is not authentic, or too short for a tag;
    /// the output then holds nothing of the plaintext.
    [[nodiscard]] virtual bool open(std::uint8_t* plaintext, const std::uint8_t* nonce, ByteView sealed,
                                    ByteView additionalData) const noexcept = 0;
};

/// "unknown algorithm %d", "invalid key length".
platform::Result<std::unique_ptr<AEAD>> newAEAD(Algorithm, ByteView key);

} // namespace engine::crypto
