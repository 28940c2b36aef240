#pragma once
// The user's language and region. A locale is its identifier: "de", "pt-BR", "en_US". Callable from any thread.

#include <optional>
#include <string>
#include <vector>

namespace kestovane::Locale {

/// The language that the application speaks: the one that the user chose, in any of the product's programs, or the best
/// of the system's that there are texts in. It stays as it was at the first call until this process sets another one,
/// which the other programs see at once by `currentPreferred`.
std::string preferred();
void setPreferred(const std::string& identifier);
std::string currentPreferred();
/// As our web pages name it: "pt_BR", but "zh" for "zh-Hans".
std::string webLinkLocale();

/// Of the languages that the user reads, those that there are texts in.
std::vector<std::string> mainAppSupportedLocales();

/// That of the region's own language by its name: "de_DE" in Germany; absent where there is none, as for "us_US".
std::optional<std::string> currentRegionLocale();

enum class CharacterDirection { unknown, leftToRight, rightToLeft, topToBottom, bottomToTop };
CharacterDirection characterDirection(const std::string& identifier);
bool isRTLCharacterDirection(const std::string& identifier);
/// "EUR"; absent when the locale names no region.
std::optional<std::string> actualCurrencyCode(const std::string& identifier);

} // namespace kestovane::Locale
