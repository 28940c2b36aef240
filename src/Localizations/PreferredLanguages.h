#pragma once
// Which languages the user reads.

#include <string>
#include <vector>

namespace kestovane {

/// The preference, shared by the product's programs, that holds the tag of the language chosen in the application.
/// Its suite is that of the application group for files.
inline constexpr const char* preferredLocaleKey = "ui_preferredLocale";

/// Tags such as "pt-BR" and "zh-Hans-CN", the most preferred first: the preference, then the environment's LANGUAGE,
/// and the first that is set of LC_ALL, LC_MESSAGES and LANG. Never empty: English where nobody has chosen. Read anew
/// at every call, from any thread.
std::vector<std::string> preferredLanguages();

} // namespace kestovane
