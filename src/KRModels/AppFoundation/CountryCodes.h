#pragma once

#include <optional>
#include <string>
#include <vector>

namespace kestovane::CountryCodes {

// Between the codes of ISO 3166-1, in any letter case: "DEU" and "DE". Nothing for what is no country's code.
std::optional<std::string> alpha3ToAlpha2(const std::string& code);
std::optional<std::string> alpha2ToAlpha3(const std::string& code);

// Whether a list, "US, DE" say, names the region, in the same letter case. Blanks around its entries don't count.
bool regionListContains(const std::optional<std::string>& list, const std::string& userRegion);
bool regionListContains(const std::optional<std::vector<std::string>>& list, const std::string& userRegion);

} // namespace kestovane::CountryCodes
