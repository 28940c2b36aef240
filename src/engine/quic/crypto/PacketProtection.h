#pragma once
// Protection of single packets (RFC 9001, section 5): the AEAD over the payload, the mask over the header, and
// the sealers and openers of the Initial, Handshake and 0-RTT levels. UpdatableAEAD.h has those of 1-RTT.
// Used under the connection's lock.

#include "engine/quic/crypto/CipherSuite.h"

#include <memory>

struct evp_cipher_ctx_st;

namespace engine::quic {

inline const platform::Error ErrDecryptionFailed{"decryption failed"};
inline const platform::Error ErrKeysNotYetAvailable{"CryptoSetup: keys at this encryption level not yet available"};
inline const platform::Error ErrKeysDropped{"CryptoSetup: keys were already dropped"};

using MutableBytes = std::span<std::uint8_t>;

inline constexpr std::size_t aeadOverhead = 16;

struct CipherContextDeleter {
    void operator()(evp_cipher_ctx_st*) const;
};
using CipherContext = std::unique_ptr<evp_cipher_ctx_st, CipherContextDeleter>;

/// An AEAD whose nonce is the initialisation vector with the packet number in it.
class XorNonceAEAD {
public:
    XorNonceAEAD(const evp_cipher_st* cipher, ByteView key, ByteView iv);
    /// With the packet keys of a secret.
    XorNonceAEAD(const CipherSuite&, ByteView trafficSecret, Version);

    /// Encrypts in place; the last `aeadOverhead` bytes of `payload` are room for the tag.
    void Seal(MutableBytes payload, PacketNumber, ByteView associatedData);
    /// Decrypts in place and returns the plaintext; nothing when the packet is not authentic.
    std::optional<MutableBytes> Open(MutableBytes payload, PacketNumber, ByteView associatedData);

private:
    std::array<std::uint8_t, 12> nonceFor(PacketNumber) const;

    std::array<std::uint8_t, 12> nonceMask_;
    CipherContext context_;
};

/// Hides and shows the low bits of the first byte and the packet number: the same operation both ways.
class HeaderProtector {
public:
    HeaderProtector(const CipherSuite&, ByteView trafficSecret, bool isLongHeader, Version);

    /// `sample` are the 16 bytes that begin 4 bytes after the start of the packet number.
    void Apply(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber);

private:
    bool isChaCha_;
    std::uint8_t firstByteBits_;
    CipherContext context_;
};

/// What the packer seals a packet with.
class Sealer {
public:
    virtual ~Sealer() = default;
    /// Bytes that sealing adds to a payload.
    static constexpr std::size_t Overhead() { return aeadOverhead; }
    virtual void Seal(MutableBytes payload, PacketNumber, ByteView associatedData) = 0;
    virtual void EncryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) = 0;
};

class LongHeaderSealer final : public Sealer {
public:
    LongHeaderSealer(const CipherSuite& suite, ByteView secret, Version version)
        : aead_(suite, secret, version), headerProtector_(suite, secret, true, version) {}

    void Seal(MutableBytes payload, PacketNumber number, ByteView associatedData) override {
        aead_.Seal(payload, number, associatedData);
    }
    void EncryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) override {
        headerProtector_.Apply(sample, firstByte, packetNumber);
    }

private:
    XorNonceAEAD aead_;
    HeaderProtector headerProtector_;
};

/// Completes a shortened packet number: the candidate nearest to the one after `largest`.
PacketNumber decodePacketNumber(PacketNumberLen, PacketNumber largest, PacketNumber shortened);

class LongHeaderOpener {
public:
    LongHeaderOpener(const CipherSuite& suite, ByteView secret, Version version)
        : aead_(suite, secret, version), headerProtector_(suite, secret, true, version) {}

    void DecryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) {
        headerProtector_.Apply(sample, firstByte, packetNumber);
    }
    PacketNumber DecodePacketNumber(PacketNumber shortened, PacketNumberLen length) const {
        return decodePacketNumber(length, highestRcvdPN_, shortened);
    }
    /// In place; fails with ErrDecryptionFailed.
    Result<ByteView> Open(MutableBytes payload, PacketNumber, ByteView associatedData);

private:
    XorNonceAEAD aead_;
    HeaderProtector headerProtector_;
    PacketNumber highestRcvdPN_ = 0;
};

/// Of 1-RTT packets.
class ShortHeaderSealer : public Sealer {
public:
    /// The bit for the next packet. To be asked once per packet, before it is sealed: this is when our side decides to
    /// renew the keys.
    virtual KeyPhaseBit KeyPhase() = 0;
};

class ShortHeaderOpener {
public:
    virtual ~ShortHeaderOpener() = default;
    virtual void DecryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) = 0;
    virtual PacketNumber DecodePacketNumber(PacketNumber shortened, PacketNumberLen length) const = 0;
    /// In place. ErrDecryptionFailed and ErrKeysDropped concern this packet only, a transport error ends the
    /// connection.
    virtual Result<ByteView> Open(MutableBytes payload, Time rcvTime, PacketNumber, KeyPhaseBit,
                                  ByteView associatedData) = 0;
};

/// Both directions of one level.
struct LongHeaderKeys {
    std::unique_ptr<LongHeaderSealer> sealer;
    std::unique_ptr<LongHeaderOpener> opener;
};

/// The keys of Initial packets, which anybody can derive from the client's first destination connection ID.
LongHeaderKeys NewInitialAEAD(const ConnectionID&, Perspective, Version);

/// Proves that a Retry packet (given without its tag) answers a packet sent to `originalDestConnID`.
std::array<std::uint8_t, 16> GetRetryIntegrityTag(ByteView retry, const ConnectionID& originalDestConnID, Version);

} // namespace engine::quic
