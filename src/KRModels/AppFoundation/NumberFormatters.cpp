/*
 * Makes locale-specific formatters for whole numbers on first use and keeps them in a map per
 * thread, so no lock is needed. The two public getters differ in rounding and capitalization
 * context, and the formatter that either returns can be passed on to get UTF-8 text.
 */
#include "KRModels/AppFoundation/NumberFormatters.h"

#include <map>
#include <memory>

namespace kestovane {

namespace {

const icu::NumberFormat& cached(const char* key, const std::string& locale, UDisplayContext context,
                                icu::NumberFormat::ERoundingMode rounding) {
    thread_local std::map<std::string, std::unique_ptr<icu::NumberFormat>> formatters;
    // The prefix keeps the two kinds apart within one locale: "percentNumberFormatter." and "de"
    // give "percentNumberFormatter.de".
    std::unique_ptr<icu::NumberFormat>& formatter = formatters[key + locale];
    if (!formatter) {
        UErrorCode status = U_ZERO_ERROR;
        formatter.reset(icu::NumberFormat::createInstance(icu::Locale(locale.c_str()), UNUM_DECIMAL, status));
        formatter->setContext(context, status);
        formatter->setRoundingMode(rounding);
        formatter->setMaximumFractionDigits(0);
        formatter->setMinimumIntegerDigits(1);
    }
    return *formatter;
}

} // namespace

// Halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes 4.
const icu::NumberFormat& monthCountFormatter(const std::string& locale) {
    return cached("monthCountFormatter.", locale, UDISPCTX_CAPITALIZATION_FOR_BEGINNING_OF_SENTENCE,
                  icu::NumberFormat::kRoundHalfEven);
}

const icu::NumberFormat& percentsFormatter(const std::string& locale) {
    return cached("percentNumberFormatter.", locale, UDISPCTX_CAPITALIZATION_FOR_MIDDLE_OF_SENTENCE,
                  icu::NumberFormat::kRoundHalfUp);
}

std::string formatted(const icu::NumberFormat& formatter, double number) {
    icu::UnicodeString text;
    // Must start empty, since toUTF8String appends to it.
    std::string result;
    return formatter.format(number, text).toUTF8String(result);
}

} // namespace kestovane
