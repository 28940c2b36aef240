#pragma once

#include "platform/Error.h"

namespace engine::dns_filter {

/// Why a query got no answer from the filter. It then goes on to a resolver, whatever the reason; only some are worth
/// a warning. Errors without this detail are failed lookups.
struct FilterError {
    bool critical = false;
    bool IsCritical() const { return critical; }
};
inline bool isWorthAWarning(const platform::Error& error) {
    const auto* known = error.as<FilterError>();
    return !known || known->IsCritical();
}

// Callers recognise these by `Error::is`.
inline const platform::Error ErrFilterClosed = platform::Error::with(FilterError{true}, "filter closed");
inline const platform::Error ErrInvalidQuestion = platform::Error::with(FilterError{}, "invalid question");
inline const platform::Error ErrInvalidClass = platform::Error::with(FilterError{}, "invalid class");
inline const platform::Error ErrNotBlocked = platform::Error::with(FilterError{}, "not blocked");
inline const platform::Error ErrNoLocalData = platform::Error::with(FilterError{}, "no local data");
inline const platform::Error ErrInvalidCredentials = platform::Error::with(FilterError{true}, "invalid credentials");

} // namespace engine::dns_filter
