/*
 * Builds the requests that suggest servers, locate the user and report malware. For suggestions,
 * the parameters are split in two: the country choice becomes part of the path, the rest becomes
 * query items. suggest() then adds the token, method and cache policy that all three suggestion
 * requests share.
 */
#include "KRAPI/Endpoint/Server.h"

#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane {

// The code is put in lower case, escaped and given a leading slash: "US" becomes "/us".
KRAPIServerSuggestionParameters::CountrySuggestion
KRAPIServerSuggestionParameters::CountrySuggestion::country(const KRCluster::Location::Country& country) {
    return CountrySuggestion("/" + http::escapePathSegment(http::lowerCaseName(country.code)));
}

namespace Endpoint::Server {

using Token = KRAPIAuthorizationTokenType;

Operation<std::vector<KRAPIDedicatedIPAvailableCountry>> dedicatedIPAvailableCountries() {
    return {{.path = "/server/dedicated-server/available-countries",
             .authorizationType = Token::regular,
             .method = "GET",
             .cachePolicy = CachePolicy::reloadIgnoringLocalAndRemoteCacheData}};
}
// Skips local and remote caches, since an old answer could describe a place the user has left.
Operation<KRIP2GeoInfo> user() {
    return {
        {.path = "/server/user", .method = "GET", .cachePolicy = CachePolicy::reloadIgnoringLocalAndRemoteCacheData}};
}

namespace Suggest {

namespace {

// Expects a path that is empty or starts with a slash. The token is written Token::regular because
// plain regular names a function in this namespace.
Endpointable suggest(APIVersion version, const std::string& path, std::vector<http::QueryItem> items) {
    return {.apiVersion = version,
            .path = "/server/suggest" + path,
            .authorizationType = Token::regular,
            .method = "GET",
            .cachePolicy = CachePolicy::reloadIgnoringLocalCacheData,
            .queryItems = std::move(items)};
}

std::vector<http::QueryItem> itemsOf(const KRAPIServerSuggestionParameters& parameters) {
    std::vector<http::QueryItem> items;
    // A single tag is sent as "tag"; with two or more, each goes out as "tag[]". The set is
    // unordered, so the order of these items isn't fixed.
    for (const KRCluster::Tag& tag : parameters.tags)
        items.push_back({parameters.tags.size() == 1 ? "tag" : "tag[]", tag.rawValue()});
    if (parameters.clusterType) items.push_back({"type", std::string(coding::rawValue(*parameters.clusterType))});
    return items;
}

} // namespace

// With any() the path stays "/server/suggest"; with the country "US" it ends in "/us".
Operation<std::vector<KRAPICluster>> regular(const KRAPIServerSuggestionParameters& parameters) {
    return {suggest(APIVersion::v3, parameters.countrySuggestion.path(), itemsOf(parameters))};
}
// The restriction comes before the country: foreign() gives
// "/server/suggest/unrestricted/foreign".
Operation<std::vector<KRAPICluster>> unrestricted(const KRAPIServerSuggestionParameters& parameters) {
    return {suggest(APIVersion::v3, "/unrestricted" + parameters.countrySuggestion.path(), itemsOf(parameters))};
}
Operation<platform::Bytes> top(const KRAPITopServerSuggestionParameters& parameters) {
    std::vector<http::QueryItem> items;
    if (parameters.category) items.push_back({"category", parameters.category});
    if (parameters.limit) items.push_back({"limit", std::to_string(*parameters.limit)});
    // Absent and empty country codes are treated alike and left out. An empty category or a limit
    // of 0, by contrast, is sent.
    if (!parameters.countryCode.value_or("").empty()) items.push_back({"countryCode", parameters.countryCode});
    return {suggest(APIVersion::v2, "/top", std::move(items))};
}

} // namespace Suggest

Operation<> Antivirus::sendMalwareInfo(const std::string& country, const std::string& platform,
                                       const std::vector<KVMalwareType>& malware) {
    return {{.path = "/server/antivirus/malware",
             .authorizationType = Token::regular,
             .body = jsonData(Malware{country, platform, malware})}};
}

} // namespace Endpoint::Server

} // namespace kestovane
