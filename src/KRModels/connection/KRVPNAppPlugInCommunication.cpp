/*
 * Translates the requests for traffic counters and their answers to and from JSON objects with one
 * key. A request is its key with null; an answer has counters or null under that key, or the
 * unreadable bytes under "badMessageData". A refused request is therefore encoded exactly like the
 * request itself, and only the direction tells them apart. Both decoders go by the keys they find
 * and end in noKnownKey when there is none.
 */
#include "KRModels/connection/KRVPNAppPlugInCommunication.h"

#include "coding/Json.h"
#include "platform/Overloaded.h"

using namespace kestovane::KRVPNAppPlugInCommunication;
using coding::Json;
using coding::Path;
using platform::fail;
using platform::Result;

namespace {

constexpr const char* badMessageData = "badMessageData";

/// The error's path tells which keys were looked for.
platform::Error noKnownKey(const Path& path, const std::string& type) {
    // The paths are linked by pointer, so each has to live until the error has been made from the
    // last one.
    const Path first{&path, coding::rawValue(MessageToPlugIn::interfaceStatistic)};
    const Path second{&first, coding::rawValue(MessageToPlugIn::transportStatistic)};
    return coding::decodingError(coding::DecodingError::Kind::dataCorrupted, Path{&second, badMessageData},
                                 "Data doesn't contain any known keys to decode. " + type);
}

Json object(std::string_view key, Json value) { return Json{{std::string(key), std::move(value)}}; }

/// The counters that were asked for, or null in their place.
template <class Statistic>
Result<ResponseFromPlugIn> statistic(const Json& json, MessageToPlugIn request, const Path& path) {
    // Null is an answer and no failure: {"transportStatistic":null} becomes an UnsupportedRequest
    // that holds transportStatistic.
    if (json.is_null()) return UnsupportedRequest{request};
    // The key is added to the path, so that an error inside the counters tells which statistic it
    // came from.
    auto counters = coding::decode<Statistic>(json, Path{&path, coding::rawValue(request)});
    if (!counters) return fail(counters.error());
    return *counters;
}

} // namespace

Json coding::Codec<MessageToPlugIn>::encode(MessageToPlugIn message) { return object(rawValue(message), nullptr); }

Result<MessageToPlugIn> coding::Codec<MessageToPlugIn>::decode(const Json& json, const Path& path) {
    if (!json.is_object()) return fail(wrongKind(path, "an object", json));
    // Only the presence of a key matters; its value is not looked at. With several known keys, the
    // first in the table wins.
    for (const auto& entry : caseTable<MessageToPlugIn>)
        if (json.contains(entry.raw)) return entry.value;
    return fail(noKnownKey(path, "MessageToPlugIn"));
}

Json coding::Codec<ResponseFromPlugIn>::encode(const ResponseFromPlugIn& response) {
    using enum MessageToPlugIn;
    // A further alternative of the variant needs a lambda here, or the visit doesn't compile.
    // UnsupportedRequest uses the request's own encoder, which is what puts null under the key.
    return std::visit(
        platform::Overloaded{
            [](const InterfaceStatistic& s) { return object(rawValue(interfaceStatistic), coding::encode(s)); },
            [](const TransportStatistic& s) { return object(rawValue(transportStatistic), coding::encode(s)); },
            [](const UnsupportedRequest& u) { return coding::encode(u.request); },
            [](const BadMessageData& bad) { return object(badMessageData, coding::encode(bad.data)); },
        },
        response);
}

Result<ResponseFromPlugIn> coding::Codec<ResponseFromPlugIn>::decode(const Json& json, const Path& path) {
    if (!json.is_object()) return fail(wrongKind(path, "an object", json));
    // The first of the keys that is there counts, whatever it holds.
    using enum MessageToPlugIn;
    // Once the key is found, its content decides: counters that can't be decoded are an error, and
    // the other keys are not tried.
    if (auto found = json.find(rawValue(interfaceStatistic)); found != json.end())
        return statistic<InterfaceStatistic>(*found, interfaceStatistic, path);
    if (auto found = json.find(rawValue(transportStatistic)); found != json.end())
        return statistic<TransportStatistic>(*found, transportStatistic, path);
    auto found = json.find(badMessageData);
    if (found == json.end()) return fail(noKnownKey(path, "ResponseFromPlugIn"));
    auto data = coding::decode<platform::Bytes>(*found, Path{&path, badMessageData});
    if (!data) return fail(data.error());
    return BadMessageData{std::move(*data)};
}
