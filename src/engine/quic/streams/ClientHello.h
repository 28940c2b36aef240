#pragma once
// Where a TLS ClientHello gives away whom the client talks to.

#include "engine/quic/wire/Errors.h"

namespace engine::quic {

struct ClientHelloPositions {
    ByteCount sni = -1; // of the host name; -1 without one
    ByteCount sniLength = 0;
    ByteCount ech = -1; // of the type of the encrypted_client_hello extension
};

/// ErrUnexpectedEOF while the message is not complete.
Result<ClientHelloPositions> findSNIAndECH(ByteView message);

} // namespace engine::quic
