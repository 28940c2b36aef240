#pragma once
// Names in the user's language, by keys that are only known at run time. Callable from any thread.

#include <optional>
#include <string>

namespace kestovane::L10n {

/// By a code such as "DE". Without a text for it, the default value, else the code.
std::string localizedCountry(const std::string& countryCode, const std::optional<std::string>& defaultValue = {});

/// "Frankfurt am Main" in "DE". Without a text for it, the default value, else the location as it was given.
std::string localizedCity(const std::string& countryCode, const std::string& location,
                          const std::optional<std::string>& defaultValue = {});

/// By the English title; "<app_name>" in it becomes the application's name. Without a text for it, the title itself.
std::string localizedMenuTitle(const std::string& title);

} // namespace kestovane::L10n
