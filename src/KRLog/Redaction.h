#pragma once

#include "KRLog/Describe.h"

namespace kestovane {

/// `text` with the values of passwords, e-mail addresses, user names, tokens and bearer headers replaced by
/// "[REDACTED]". A text that can't be searched is replaced as a whole.
std::string redacted(const std::string& text);

/// Any value as text for a log, without secrets.
template <Describable T>
std::string sensitivelyDescribing(const T& value) {
    return redacted(describe(value));
}

} // namespace kestovane
