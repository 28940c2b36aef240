/*
 * Finds the primary address among a profile's e-mails by a linear search, and answers whether it
 * is verified from that address's `active` flag.
 */
#include "KRModels/features/OrvantaIDProfile.h"

#include <algorithm>

namespace kestovane {

std::optional<OrvantaIDProfileEmail> OrvantaIDProfile::getPrimaryEmail() const {
    const auto found = std::ranges::find(emails, true, &Email::primary);
    return found == emails.end() ? std::nullopt : std::optional(*found);
}

std::optional<bool> OrvantaIDProfile::isEmailVerified() const {
    const auto primary = getPrimaryEmail();
    return primary ? std::optional(primary->active) : std::nullopt;
}

} // namespace kestovane
