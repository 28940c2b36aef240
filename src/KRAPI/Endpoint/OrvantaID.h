/*
 * Pairs the parameter and body records with the functions that turn them into requests.
 * DeviceIdBody and BuildEmailBody are sent as JSON, whereas the two conversation structs become
 * query items through toQueryItems().
 */
#pragma once
// The user's second identity: its phone number, its e-mail addresses, its persona.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPIOrvantaID.h"

namespace kestovane::Endpoint::OrvantaID {

struct DeviceIdBody {
    std::string deviceId;
    CODING_RECORD(DeviceIdBody, deviceId)
};

// An absent country or gender is kept apart from an empty text by the optional; email has no such
// distinction.
struct BuildEmailBody {
    bool randomEmailName = false;
    std::string email;
    std::optional<std::string> country;
    std::optional<std::string> gender;
    CODING_RECORD(BuildEmailBody, randomEmailName, email, country, gender)
};

// The numbers are part of the protocol: toQueryItems() writes them as text, "1" or "-1", so
// changing them changes the request.
CODING_ENUM(SortOrder, int, (ascending, 1), (descending, -1))

struct GetConversationListParams {
    // The list is sorted by the time of update, the events of a conversation by that of creation;
    // hence two enums with the same name.
    CODING_NESTED_ENUM_NAMES(SortingKey, updatedAt)
    SortingKey sortingKey = SortingKey::updatedAt;
    std::optional<std::int64_t> page;
    std::optional<std::int64_t> limit; // of a page
    SortOrder sortOrder = SortOrder::descending;
    CODING_RECORD(GetConversationListParams, sortingKey, page, limit, sortOrder)
    std::vector<http::QueryItem> toQueryItems() const;
};

// Unlike the list's parameters, these have no default sorting: what isn't set isn't sent.
struct GetConversationItemsParams {
    CODING_NESTED_ENUM_NAMES(SortingKey, createdAt)
    std::string conversationId;
    std::optional<SortingKey> sortingKey;
    std::optional<SortOrder> sortOrder;
    std::optional<std::int64_t> page;
    std::optional<std::int64_t> limit;
    CODING_RECORD(GetConversationItemsParams, conversationId, sortingKey, sortOrder, page, limit)
    std::vector<http::QueryItem> toQueryItems() const;
};

Operation<> postEvent(const std::string& phoneNumberId, const KRAPIOrvantaIDEvent& event);
Operation<> removeTokens(const DeviceIdBody&);
Operation<platform::Bytes> buildEmail(const BuildEmailBody&);
Operation<platform::Bytes> getConversation(const std::string& conversationId);
Operation<platform::Bytes> getConversationList(const GetConversationListParams&);
Operation<platform::Bytes> getConversationItems(const GetConversationItemsParams& params);
Operation<platform::Bytes> getProfiles();
Operation<platform::Bytes> getNumber();
Operation<platform::Bytes> getToken();

} // namespace kestovane::Endpoint::OrvantaID
