/*
 * Makes the API's own header fields from device and tracking data and gathers them into a header
 * set. A field is a name with an optional value, and fields without one are dropped while
 * gathering. A second form of `headerDictionary` also encodes chosen values and lists their names
 * in a further field.
 */
#include "KRAPI/Endpoint/Header.h"

#include "KRAPI/Endpoint/JsonText.h"
#include "KRModels/AppFoundation/DeviceInfo.h"
#include "coding/Text.h"
#include "platform/Machine.h"

namespace kestovane {

std::string uniqueDeviceId() { return platform::machineSerialNumber(); }

std::string TrackingData::toHeaderString() const { return jsonText(coding::encode(*this)); }
std::string CustomDimensionsHeader::toHeaderString() const { return jsonText(coding::encode(*this)); }

// Yields a value even without parameters: the record is then encoded with none set. `kq_af`
// differs, since without tracking data it has no value and is left out.
Header Header::kq_lj(std::optional<GoogleAnalyticsParameters> parameters) {
    return {"kq-lj", CustomDimensionsHeader{.customDimensions = std::move(parameters)}.toHeaderString()};
}
Header Header::kq_af(const std::optional<TrackingData>& trackingData) {
    return {"kq-af", trackingData ? std::optional(trackingData->toHeaderString()) : std::nullopt};
}
Header Header::x_device_id() { return {"x-device-id", DeviceInfo::shared().getDeviceId()}; }
Header Header::x_device_brand() { return {"x-device-brand", "Apple"}; }
Header Header::x_device_model() { return {"x-device-model", DeviceInfo::shared().getDeviceName()}; }
Header Header::x_device_type() { return {"x-device-type", DeviceInfo::shared().getDeviceType()}; }
Header Header::x_device_platform() { return {"x-device-platform", DeviceInfo::shared().getDevicePlatform()}; }
Header Header::x_device_version() { return {"x-device-version", DeviceInfo::shared().getDeviceOSVersion()}; }

http::Headers Header::headerDictionary(const std::vector<Header>& headers) {
    http::Headers dictionary;
    for (const auto& [name, value] : headers)
        if (value) dictionary.set(name, *value);
    return dictionary;
}

// Base64 keeps JSON or non-ASCII values within what a header may hold. The set is sorted, so
// encoding both "kq-lj" and "kq-af" gives the list "kq-af,kq-lj".
http::Headers Header::headerDictionary(const std::vector<Header>& headers, const std::set<std::string>& encoding) {
    http::Headers dictionary = headerDictionary(headers);
    std::string encoded;
    for (const std::string& name : encoding) {
        // A name without a field must not get into the list, which would otherwise announce a
        // header that isn't sent.
        if (!dictionary.contains(name)) continue;
        dictionary.set(name, coding::base64(platform::bytesOf(dictionary.get(name))));
        encoded += (encoded.empty() ? "" : ",") + name;
    }
    // With nothing encoded, the list is left out altogether.
    if (!encoded.empty()) dictionary.set("x-encoded-headers", encoded);
    return dictionary;
}

// Describes the device to the sign-in operations; the values are read anew on each call.
http::Headers Endpoint::externalAuthenticationHeaders() {
    return Header::headerDictionary({Header::x_device_id(), Header::x_device_type(), Header::x_device_brand(),
                                     Header::x_device_model(), Header::x_device_platform(),
                                     Header::x_device_version()});
}

} // namespace kestovane
