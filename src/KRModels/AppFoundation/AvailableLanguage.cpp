/*
 * Names a language in its own tongue, either from a fixed table or by asking ICU. The table
 * depends on nothing at run time, while the ICU name can vary with the locale data. A new language
 * in the enum needs a case in the table too.
 */
#include "KRModels/AppFoundation/AvailableLanguage.h"

#include "KRModels/AppFoundation/StringHelpers.h"

#include <unicode/locid.h>

namespace kestovane {

std::string getFullLanguageName(AvailableLanguage language) {
    switch (language) {
    case AvailableLanguage::english: return "English";
    case AvailableLanguage::arabic: return "العربية";
    case AvailableLanguage::german: return "Deutsch";
    case AvailableLanguage::spanish: return "Español";
    case AvailableLanguage::french: return "Français";
    case AvailableLanguage::italian: return "Italiano";
    case AvailableLanguage::polish: return "Polski";
    case AvailableLanguage::portuguese: return "Português (Brasil)";
    case AvailableLanguage::turkish: return "Türkçe";
    case AvailableLanguage::russian: return "Русский";
    case AvailableLanguage::ukrainian: return "Українська";
    case AvailableLanguage::korean: return "한국어";
    case AvailableLanguage::simplifiedChinese: return "简体中文";
    case AvailableLanguage::traditionalChinese: return "中文（香港）";
    case AvailableLanguage::japanese: return "日本語";
    case AvailableLanguage::hindi: return "हिन्दी";
    case AvailableLanguage::finish: return "Suomi";
    }
    // Reached only by a value that is none of the enumerators.
    return "";
}

// The locale is asked for its own name in itself. ICU writes some of these in lower case, such as
// "français", hence the capitals added at the end.
std::string getSystemLanguageFullName(AvailableLanguage language) {
    const icu::Locale locale(getLanguageIdentifier(language).c_str());
    icu::UnicodeString name;
    std::string text;
    return capitalized(locale.getDisplayName(locale, name).toUTF8String(text));
}

} // namespace kestovane
