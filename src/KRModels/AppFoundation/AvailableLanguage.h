#pragma once
// The languages that the application can speak, in the order in which it offers them.

#include "coding/Enum.h"

namespace kestovane {

CODING_ENUM(AvailableLanguage, std::string_view, (english, "en"), (arabic, "ar"), (german, "de"), (spanish, "es"),
            (french, "fr"), (italian, "it"), (polish, "pl"), (portuguese, "pt-BR"), (turkish, "tr"), (russian, "ru"),
            (ukrainian, "uk"), (korean, "ko"), (simplifiedChinese, "zh-Hans"), (traditionalChinese, "zh-HK"),
            (japanese, "ja"), (hindi, "hi"), (finish, "fi"))

inline std::string getLanguageIdentifier(AvailableLanguage language) { return std::string(coding::rawValue(language)); }
/// In the language itself: "Deutsch".
std::string getFullLanguageName(AvailableLanguage);
/// The same as the system names it, every word with a capital letter.
std::string getSystemLanguageFullName(AvailableLanguage);

} // namespace kestovane
