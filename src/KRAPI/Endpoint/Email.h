#pragma once

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/AppFoundation/AvailableLanguage.h"

/// E-mails that the API sends to the user on request.
namespace kestovane::Endpoint::Email {

CODING_ENUM(SendSlug, std::string_view, (accountDeletion, "account_deletion"))

Operation<> send(SendSlug slug, std::optional<AvailableLanguage> language);

} // namespace kestovane::Endpoint::Email
