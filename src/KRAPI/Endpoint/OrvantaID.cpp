/*
 * Turns calls about the second identity into descriptions of HTTP requests. Bodies are records
 * encoded by jsonData, while paging and sorting travel as query items that the parameter structs
 * make through one shared helper. Answers declared as platform::Bytes reach the caller undecoded,
 * and Operation<> declares no answer type.
 */
#include "KRAPI/Endpoint/OrvantaID.h"

#include "KRAPI/Endpoint/Header.h"
#include "KRAPI/Endpoint/JsonText.h"

namespace kestovane::Endpoint::OrvantaID {

using enum KRAPIAuthorizationTokenType;

namespace {

// Adds an item only for a value that is present, so an absent one is left to the server. Sorting
// by "updatedAt", descending, with page 2 and no limit gives sortBy=updatedAt, sortOrder=-1,
// page=2.
std::vector<http::QueryItem> items(std::optional<std::string_view> sortBy, std::optional<SortOrder> order,
                                   std::optional<std::int64_t> page, std::optional<std::int64_t> limit) {
    std::vector<http::QueryItem> items;
    if (sortBy) items.push_back({"sortBy", std::string(*sortBy)});
    if (order) items.push_back({"sortOrder", std::to_string(coding::rawValue(*order))});
    if (page) items.push_back({"page", std::to_string(*page)});
    if (limit) items.push_back({"limit", std::to_string(*limit)});
    return items;
}

// Shared by the list, the single conversation and its events, which append to it.
constexpr const char* conversations = "/identity/orvid/mobile/conversations";

} // namespace

// Key and order are not optional here, so both are sent with every list request; only page and
// limit may be missing.
std::vector<http::QueryItem> GetConversationListParams::toQueryItems() const {
    return items(coding::rawValue(sortingKey), sortOrder, page, limit);
}
std::vector<http::QueryItem> GetConversationItemsParams::toQueryItems() const {
    // The key is read only when set, since dereferencing an empty optional is undefined.
    // conversationId is not a query item: getConversationItems puts it in the path.
    return items(sortingKey ? std::optional(coding::rawValue(*sortingKey)) : std::nullopt, sortOrder, page, limit);
}

Operation<> postEvent(const std::string& phoneNumberId, const KRAPIOrvantaIDEvent& event) {
    return {{.path = "/identity/orvid/mobile/" + http::escapePathSegment(phoneNumberId) + "/event",
             .authorizationType = regular,
             .body = jsonData(event)}};
}
// The device is named in the body of the DELETE, not in its path.
Operation<> removeTokens(const DeviceIdBody& body) {
    return {{.path = "/identity/orvid/mobile/notification-token", .method = "DELETE", .body = jsonData(body)}};
}
Operation<platform::Bytes> buildEmail(const BuildEmailBody& body) {
    return {{.path = "/gateway/orvid/email/build", .authorizationType = regular, .body = jsonData(body)}};
}
Operation<platform::Bytes> getConversation(const std::string& conversationId) {
    // The parentheses are needed: conversations is a const char*, and adding the literal "/" to it
    // directly would add two pointers, which doesn't compile.
    return {{.path = conversations + ("/" + http::escapePathSegment(conversationId)),
             .authorizationType = regular,
             .method = "GET"}};
}
Operation<platform::Bytes> getConversationList(const GetConversationListParams& params) {
    return {
        {.path = conversations, .authorizationType = regular, .method = "GET", .queryItems = params.toQueryItems()}};
}
Operation<platform::Bytes> getConversationItems(const GetConversationItemsParams& params) {
    return {{.path = conversations + ("/" + http::escapePathSegment(params.conversationId)) + "/events",
             .authorizationType = regular,
             .method = "GET",
             .queryItems = params.toQueryItems()}};
}
Operation<platform::Bytes> getProfiles() {
    return {{.path = "/identity/orvid/profile", .authorizationType = regular, .method = "GET"}};
}
Operation<platform::Bytes> getNumber() {
    return {{.apiVersion = APIVersion::v2,
             .path = "/identity/orvid/number",
             .authorizationType = regular,
             .method = "GET"}};
}
Operation<platform::Bytes> getToken() {
    // The device is identified by a header alone; there is no body.
    return {{.apiVersion = APIVersion::v2,
             .path = "/identity/orvid/mobile/token",
             .authorizationType = regular,
             .headers = Header::headerDictionary({Header::x_device_id()})}};
}

} // namespace kestovane::Endpoint::OrvantaID
