#include "KRLog/Redaction.h"

#include <cstdlib>
#include <memory>
#include <unicode/regex.h>
#include <vector>

namespace kestovane {

using icu::UnicodeString;

namespace {

/// Every match of the pattern, in either case, gives way to the replacement; `$1` in it is the first group.
struct Rule {
    std::unique_ptr<icu::RegexPattern> pattern;
    UnicodeString replacement;

    Rule(const std::string& expression, const std::string& replacement)
        : replacement(UnicodeString::fromUTF8(replacement)) {
        UErrorCode status = U_ZERO_ERROR;
        pattern.reset(icu::RegexPattern::compile(UnicodeString::fromUTF8(expression), UREGEX_CASE_INSENSITIVE, status));
        if (U_FAILURE(status)) std::abort(); // a pattern below is wrong
    }
};

std::vector<Rule> makeRules() {
    std::vector<Rule> rules;
    // The value runs to the last quote of the line, or to its end: rather too much than too little.
    for (const std::string key : {"password", "email", "username"}) {
        rules.emplace_back(key + R"(=.*)", key + R"(=[REDACTED])");
        rules.emplace_back(key + R"re(\s*:\s*".*")re", key + R"(: "[REDACTED]")");
        rules.emplace_back(key + R"re(\\"\s*:\s*\\".*\\")re", key + R"(\\":\\"[REDACTED]\\")");
        rules.emplace_back("\"" + key + R"re("\s*:\s*".*")re", "\"" + key + R"(":"[REDACTED]")");
    }
    // Also under keys that end in the word, such as "oldPassword". Other members of the line stay readable.
    const std::string quoted = R"re("[^"\\]*(?:\\.[^"\\]*)*")re";
    rules.emplace_back(R"re((password|email|username|token)"\s*:\s*)re" + quoted, R"($1":"[REDACTED]")");
    rules.emplace_back(R"re((token)\s*:\s*)re" + quoted, R"($1: "[REDACTED]")");
    // All other forms: behind "=", escaped, cut off, without quotes, or a whole object.
    rules.emplace_back(R"re((token\\*"?\s*[:=]\s*)(?!"\[REDACTED\]"))re"
                       "(?:" +
                           quoted + R"re(|\\*"[^"]*"?|[\[{].*|(?:Bearer\s+)?[^\s"\\,;&}\])]+))re",
                       "$1[REDACTED]");
    rules.emplace_back(R"re((\bBearer\s+)[A-Za-z0-9._~+/=-]+)re", "$1[REDACTED]");
    return rules;
}

} // namespace

std::string redacted(const std::string& text) {
    static const auto& rules = *new std::vector<Rule>(makeRules()); // never destroyed: anybody may log until the end
    UnicodeString current = UnicodeString::fromUTF8(text);
    for (const Rule& rule : rules) {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::RegexMatcher> matcher(rule.pattern->matcher(current, status));
        if (U_SUCCESS(status) && matcher->find(status)) current = matcher->replaceAll(rule.replacement, status);
        if (U_FAILURE(status)) return "[REDACTED]";
    }
    std::string result;
    return current.toUTF8String(result);
}

} // namespace kestovane
