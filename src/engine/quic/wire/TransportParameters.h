#pragma once
// What each side of a connection tells the other about its limits, inside the TLS handshake.

#include "engine/quic/wire/Errors.h"

namespace engine::quic {

/// An IP address of N bytes with its port.
template <std::size_t N>
struct Endpoint {
    std::array<std::uint8_t, N> address{};
    std::uint16_t port = 0;
    friend bool operator==(const Endpoint&, const Endpoint&) = default;
};

/// Another address of a server, which this client reads and does not use.
struct PreferredAddress {
    std::optional<Endpoint<4>> IPv4;
    std::optional<Endpoint<16>> IPv6;
    quic::ConnectionID ConnectionID;
    quic::StatelessResetToken StatelessResetToken{};
};

/// The defaults are those of parameters that a peer did not send.
struct TransportParameters {
    ByteCount InitialMaxStreamDataBidiLocal = 0;
    ByteCount InitialMaxStreamDataBidiRemote = 0;
    ByteCount InitialMaxStreamDataUni = 0;
    ByteCount InitialMaxData = 0;
    Duration MaxAckDelay = defaultMaxAckDelay;
    std::uint8_t AckDelayExponent = defaultAckDelayExponent;
    bool DisableActiveMigration = false;
    ByteCount MaxUDPPayloadSize = 0;
    StreamNum MaxUniStreamNum = 0;
    StreamNum MaxBidiStreamNum = 0;
    Duration MaxIdleTimeout{}; // 0: no limit
    std::optional<quic::PreferredAddress> PreferredAddress;
    ConnectionID OriginalDestinationConnectionID;
    ConnectionID InitialSourceConnectionID;
    std::optional<ConnectionID> RetrySourceConnectionID;
    std::optional<quic::StatelessResetToken> StatelessResetToken;
    std::uint64_t ActiveConnectionIDLimit = 2;
    ByteCount MaxDatagramFrameSize = noByteCount; // not offered
    bool EnableResetStreamAt = false;
    std::optional<Duration> MinAckDelay;

    /// As `sender` sends them. The first parameter is a random one that the receiver must skip.
    Result<Bytes> Marshal(Perspective sender) const;

    /// Checks and reads what `sender` sent. Every failure is a TRANSPORT_PARAMETER_ERROR.
    static Result<TransportParameters> Unmarshal(ByteView data, Perspective sender);

    /// Is no limit for our data lower than in `earlier`, to which early data was sent?
    bool KeepsLimitsOf(const TransportParameters& earlier) const;

    /// The limits alone, to be kept with a TLS session.
    Bytes MarshalForSessionTicket() const;
    static Result<TransportParameters> UnmarshalFromSessionTicket(ByteView data);

    /// For debug lines; of the reset token only its length.
    std::string String() const;
};

} // namespace engine::quic
