/*
 * Builds an error that carries its call site and wraps a plain one.
 */
#include "KRModels/AppFoundation/ResultHelpers.h"

namespace kestovane::ResultHelpers {

platform::Error error(const std::optional<std::string>& message, CallSite site) {
    // Only a missing message gets the default; an empty one stays empty.
    const platform::Error plain(errorDomain, 0, message.value_or("The operation couldn't be completed."));
    return platform::Error::with(site, plain.text(), {plain});
}

} // namespace kestovane::ResultHelpers
