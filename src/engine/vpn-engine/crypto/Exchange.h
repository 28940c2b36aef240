#pragma once
// The agreement on a data-plane key: X25519 and ML-KEM-768 together, so that both must be broken to learn it.
// Its messages travel in the control plane's connect and rekey records.
//
//     auto data = newExchangeData();
//     ExchangeSender exchange(std::move(*data));
//     ExchangeKeys offer = exchange.StartExchange();              // to the server
//     auto key = exchange.FinishExchange(answer.curveKey, answer.ciphertext);

#include "platform/Bytes.h"
#include "platform/Error.h"
#include "platform/SecretBytes.h"

#include <memory>

struct evp_pkey_st;

namespace engine::crypto {

using platform::ByteView;
using platform::SecretBytes;

struct KeyDeleter {
    void operator()(evp_pkey_st*) const; // overwrites the private key
};
using Key = std::unique_ptr<evp_pkey_st, KeyDeleter>;

/// The client's key pairs, for one exchange.
struct exchangeData {
    Key kem;
    Key curve;
};
/// "generate kem: %w", "generate curve: %w"
platform::Result<exchangeData> newExchangeData();

/// The public keys that the client sends.
struct ExchangeKeys {
    platform::Bytes curveKey; // 32 bytes
    platform::Bytes kemKey;   // 1,184 bytes
};

class ExchangeSender {
public:
    explicit ExchangeSender(exchangeData data) : data_(std::move(data)) {}

    ExchangeKeys StartExchange() const;
    /// The 32-byte data-plane key. "get curve: %w", "get kem: %w", "ecdh: %w"
    platform::Result<SecretBytes> FinishExchange(ByteView serverCurveKey, ByteView ciphertext) const;

private:
    exchangeData data_;
};

/// 32 bytes out of both shared secrets.
platform::Result<SecretBytes> calculateSharedSecret(ByteView curveSecret, ByteView kemSecret);

} // namespace engine::crypto
