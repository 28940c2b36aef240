#pragma once
// The folder that holds all texts: "de.lproj" for German, and in it a file for each table, "Connection.json".

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace kestovane {

/// Its languages and tables are listed when it is opened, and a table is read at its first use. Usable from any thread.
class LocalizationsBundle {
public:
    /// The running program's, for the life of the process. Without one the process ends, and says where it has looked.
    static const LocalizationsBundle& shared();

    /// Opens the first of the folders that holds one.
    explicit LocalizationsBundle(const std::vector<std::filesystem::path>& candidates);

    /// The tags of the languages in it: "en", "pt-BR" …
    std::vector<std::string> localizations() const;

    /// The language for a user who prefers these, most of all the first: the first tag that has a folder, whole or
    /// without its last parts, or by its script ("zh-Hans" for "zh-CN"). When none has, one that is close ("pt-BR" for
    /// "pt-PT"), or else English.
    std::string_view localization(const std::vector<std::string>& preferredLanguages) const;

    /// Null when the language's table lacks the key.
    const std::string* text(std::string_view localization, std::string_view table, std::string_view key) const;

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    struct Table {
        std::filesystem::path file;
        std::once_flag isRead;
        std::unordered_map<std::string, std::string, Hash, std::equal_to<>> texts;
    };
    mutable std::map<std::string, std::map<std::string, Table, std::less<>>, std::less<>> languages_;
};

} // namespace kestovane
