/*
 * Declares requests as values, where the template argument of Operation is the answer's type.
 */
#pragma once

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPINotificationAuthorization.h"

namespace kestovane::Endpoint::Notification {

Operation<std::vector<std::string>> me();
Operation<KRAPINotificationAuthorization> authorization();

} // namespace kestovane::Endpoint::Notification
