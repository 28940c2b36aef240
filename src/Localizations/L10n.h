#pragma once
// Every text that a user reads comes from here, by table and key, in the user's language. Each table has a header of
// its own with a function for each text, made from en/TABLE.json when the project is built:
//
//     #include "Localizations/Connection.h"
//     L10n::Connection::connectButton()
//
// To add a text, add a line to the English table.

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace kestovane::L10n {

/// The text under a key that is only known at run time; `table` is the `_table` of the table's namespace. A key that
/// the table lacks comes back as it is, unless it is all lower case and English has it. Callable from any thread.
/// Without a folder of texts the process ends.
///
/// Texts are remembered: they stay as they are when the user chooses another language, until `reloadLocalizations`.
std::string tr(std::string_view table, std::string_view key);

using Argument = std::variant<std::string_view, std::int64_t>;

/// The same without remembering, in the first that there is of some languages ("pt-BR"), or in the user's when absent.
/// The arguments take the places of the text's placeholders; a placeholder without a fitting argument stays.
std::string tr(std::string_view table, std::string_view key,
               const std::optional<std::vector<std::string>>& preferredLanguages,
               std::initializer_list<Argument> arguments = {});

void reloadLocalizations();

} // namespace kestovane::L10n
