#pragma once
// Numbers as the user's language writes them. Each thread has its own formatters and keeps them: the references are
// good for the calling thread, as long as it lives.

#include <string>
#include <unicode/numfmt.h>

namespace kestovane {

/// Whole numbers.
const icu::NumberFormat& monthCountFormatter(const std::string& locale);
/// Whole numbers without the percent sign, halves rounded up.
const icu::NumberFormat& percentsFormatter(const std::string& locale);

/// What a formatter makes of a number.
std::string formatted(const icu::NumberFormat&, double);

} // namespace kestovane
