#pragma once
// How an application asks a VPN plug-in for its traffic counters. The answer to {"interfaceStatistic":null} stands
// under the same key; null is there again when the plug-in doesn't know the request.

#include "coding/Enum.h"
#include "platform/Bytes.h"
#include "platform/Error.h"

#include <variant>

namespace kestovane::KRVPNAppPlugInCommunication {

struct InterfaceStatistic {
    std::int64_t bytesSent = 0;
    std::int64_t bytesReceived = 0;
    CODING_RECORD(InterfaceStatistic, bytesSent, bytesReceived)
};

struct TransportStatistic {
    std::int64_t bytesSent = 0;
    std::int64_t bytesReceived = 0;
    std::int64_t packetsSent = 0;
    std::int64_t packetsReceived = 0;
    CODING_RECORD(TransportStatistic, bytesSent, bytesReceived, packetsSent, packetsReceived)
};

CODING_ENUM_NAMES(MessageToPlugIn, interfaceStatistic, transportStatistic)

struct UnsupportedRequest {
    MessageToPlugIn request{};
};
/// The request could not be read; as it came.
struct BadMessageData {
    platform::Bytes data;
};
using ResponseFromPlugIn = std::variant<InterfaceStatistic, TransportStatistic, UnsupportedRequest, BadMessageData>;

/// Why an exchange failed.
struct Error {
    CODING_NESTED_ENUM_NAMES(Kind, messageFromTheAppCouldNotBeEncoded, failedToSendMessageToPlugIn,
                             messageFromTheAppCouldNotBeDecoded, responseFromPlugInCouldNotBeEncoded,
                             responseFromPlugInCouldNotBeDecoded, responseFromPlugInIsEmpty)
    using enum Kind;

    Kind kind{};
    std::optional<platform::Error> cause = {}; // of all but `responseFromPlugInIsEmpty`

    /// The cause; without one, this error itself.
    platform::Error undelyingError() const {
        return cause ? *cause : platform::Error::with(*this, "Response from plugin is empty");
    }
    std::string localizedDescription() const { return undelyingError().text(); }
};

} // namespace kestovane::KRVPNAppPlugInCommunication

template <>
struct coding::Codec<kestovane::KRVPNAppPlugInCommunication::MessageToPlugIn> {
    using Message = kestovane::KRVPNAppPlugInCommunication::MessageToPlugIn;
    static Json encode(Message);
    static platform::Result<Message> decode(const Json&, const Path&);
};
template <>
struct coding::Codec<kestovane::KRVPNAppPlugInCommunication::ResponseFromPlugIn> {
    using Response = kestovane::KRVPNAppPlugInCommunication::ResponseFromPlugIn;
    static Json encode(const Response&);
    static platform::Result<Response> decode(const Json&, const Path&);
};
