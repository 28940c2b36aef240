#pragma once
// Headers that tell the API of the device, of the user's install and of what an event means to analytics.

#include "KRModels/features/GoogleAnalyticsParameters.h"
#include "platform/Uuid.h"
#include "platform/http/Headers.h"

#include <set>

namespace kestovane {

namespace http = platform::http;

/// The machine's serial number; "" when it can't be read.
std::string uniqueDeviceId();

/// Where the user's install came from.
struct TrackingData {
    std::optional<std::string> appsflyer_id;
    std::optional<platform::Uuid> idfa;
    std::optional<platform::Uuid> idfv;
    CODING_RECORD(TrackingData, appsflyer_id, idfa, idfv)
    std::string toHeaderString() const;
};

struct CustomDimensionsHeader {
    std::string clientId = uniqueDeviceId();
    std::optional<GoogleAnalyticsParameters> customDimensions;
    CODING_RECORD_KEYS(CustomDimensionsHeader, (clientId, "client_id"), (customDimensions, "ga_custom"))
    std::string toHeaderString() const;
};

struct Header {
    std::string name;
    std::optional<std::string> value; // without one, the header is left out

    static Header kq_lj(std::optional<GoogleAnalyticsParameters> parameters = {});
    static Header kq_af(const std::optional<TrackingData>& trackingData);
    static Header x_device_id();
    static Header x_device_brand();
    static Header x_device_model();
    static Header x_device_type();
    static Header x_device_platform();
    static Header x_device_version();

    static http::Headers headerDictionary(const std::vector<Header>&);
    /// The same, with the values of the `encoding` headers in Base64, and a header that names these.
    static http::Headers headerDictionary(const std::vector<Header>&, const std::set<std::string>& encoding);
};

namespace Endpoint {
/// All that the API is told about the device when somebody signs in.
http::Headers externalAuthenticationHeaders();
} // namespace Endpoint

} // namespace kestovane
