/*
 * Declares the operations on dedicated IP tokens: credentials, public keys, lookup and extension.
 * Answers about keys are decoded into a record, the others come as bytes.
 */
#pragma once
// Dedicated IPs: what their tokens are good for.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPIPublicKey.h"

namespace kestovane::Endpoint::DedicatedIPToken {

Operation<platform::Bytes> getServiceCredentials(const std::string& token);
Operation<KRAPIDedicatedIpPublicKey> sendPublicKey(const std::string& pubKey, bool manual, const std::string& token);
// Takes the same arguments as `sendPublicKey` and sends the same body, to a path of its own.
Operation<KRAPIDedicatedIpPublicKey> validatePublicKey(const std::string& pubKey, bool manual,
                                                       const std::string& token);
Operation<platform::Bytes> byToken(const std::string& token);
Operation<platform::Bytes> extend(const std::string& token);
Operation<platform::Bytes> dedicatedIpState();
Operation<platform::Bytes> byUser();

} // namespace kestovane::Endpoint::DedicatedIPToken
