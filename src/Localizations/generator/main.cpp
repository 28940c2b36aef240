// Runs when the project is built: checks the tables of all languages, writes a header with a function for each text of
// an English table, and the folder in which the program finds its texts.
//
//     localizations_generator HEADERS BUNDLE LANGUAGE/TABLE.json…

#include "Localizations/Placeholders.h"
#include "coding/Json.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <iostream>
#include <iterator>
#include <set>
#include <span>

namespace fs = std::filesystem;
using Texts = std::vector<std::pair<std::string, std::string>>; // by key, as they stand in the file

namespace {

bool hasFailed = false;
void complain(const fs::path& place, const std::string& what) {
    std::cerr << place.string() << ": error: " << what << "\n";
    hasFailed = true;
}

std::string content(const fs::path& file) {
    std::ifstream stream(file);
    return {std::istreambuf_iterator(stream), {}};
}

Texts read(const fs::path& file) {
    Texts texts;
    std::set<std::string> keys;
    auto check = [&](int, coding::Json::parse_event_t event, coding::Json& value) {
        if (event == coding::Json::parse_event_t::key && !keys.insert(value).second)
            complain(file, fmt::format("\"{}\" stands there twice", value.get<std::string>()));
        return true;
    };
    try {
        const auto json = coding::Json::parse(content(file), check);
        for (const auto& [key, text] : json.items()) texts.emplace_back(key, text);
    } catch (const std::exception& error) {
        complain(file, error.what());
    }
    return texts;
}

/// The kinds of the values that a text takes, in their order: "@d" is a text and a number. A "?" is one that it skips.
std::string arguments(std::string_view text) {
    std::string kinds;
    for (const auto& place : kestovane::L10n::placeholders(text)) {
        if (place.kind == '%') continue;
        kinds.resize(std::max(kinds.size(), place.argument + 1), '?');
        kinds[place.argument] = place.kind;
    }
    return kinds;
}

void compare(const fs::path& file, const Texts& texts, const Texts& english) {
    std::map<std::string_view, std::string_view> missing(english.begin(), english.end());
    for (const auto& [key, text] : texts) {
        auto original = missing.extract(key);
        if (original.empty())
            complain(file, fmt::format("\"{}\" is no key of the English table", key));
        else if (arguments(text) != arguments(original.mapped()))
            complain(file, fmt::format("\"{}\" has other placeholders than in English", key));
        else if (arguments(text).contains('?'))
            complain(file, fmt::format("\"{}\" leaves out a value", key));
    }
    for (const auto& [key, text] : missing) complain(file, fmt::format("\"{}\" is missing", key));
}

bool isCapital(unsigned char c) { return std::isupper(c); }
bool isSmall(unsigned char c) { return std::islower(c); }

/// "email_tab" is "EmailTab": what stands between letters and digits begins a new word. "VPN" is "Vpn", but
/// "VPN_intro" is "VPNIntro".
std::string joined(std::string_view part) {
    bool hasSmall = std::ranges::any_of(part, isSmall), isStart = true;
    std::string name;
    for (unsigned char c : part) {
        if (std::isalnum(c)) name += char(isStart ? std::toupper(c) : hasSmall ? c : std::tolower(c));
        isStart = !std::isalnum(c);
    }
    return name;
}

/// "CancelButton" is "cancelButton", "VPNSkipButton" is "vpnSkipButton": the first word is small.
std::string functionName(std::string name) {
    std::size_t capitals = std::ranges::find_if_not(name, isCapital) - name.begin();
    if (capitals > 1 && capitals < name.size() && isSmall(name[capitals])) --capitals;
    std::transform(name.begin(), name.begin() + capitals, name.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    return name == "delete" || name == "do" ? name + "_" : name;
}

std::string header(const std::string& table, const Texts& texts) {
    std::map<std::string, std::string> namespaces{{table, ""}}; // with their functions
    for (const auto& [key, text] : texts) {
        std::string space = table, parameters, values;
        std::string_view name = key;
        for (std::size_t dot; (dot = name.find('.')) != name.npos; name.remove_prefix(dot + 1))
            space += "::" + joined(name.substr(0, dot));
        for (char value = 'a'; char kind : arguments(text)) {
            std::string_view comma = value == 'a' ? "" : ", ";
            parameters += fmt::format("{}{} {}", comma, kind == '@' ? "std::string_view" : "std::int64_t", value);
            values += fmt::format("{}{}", comma, value++);
        }
        namespaces[space] += fmt::format("inline std::string {}({}) {{ return L10n::tr(_table, {}{}); }} // {}\n",
                                         functionName(joined(name)), parameters, coding::Json(key).dump(),
                                         values.empty() ? "" : ", {}, {" + values + "}", coding::Json(text).dump());
    }
    std::string result = "#pragma once\n#include \"Localizations/L10n.h\"\n";
    for (const auto& [space, functions] : namespaces)
        result += fmt::format("\nnamespace kestovane::L10n::{} {{\ninline constexpr char _table[] = \"{}\";\n{}}}\n",
                              space, table, functions);
    return result;
}

/// Leaves a file that is right as it is: whatever includes it need not be compiled again.
void write(const fs::path& file, const std::string& text) {
    if (content(file) != text && !(std::ofstream(file) << text)) complain(file, "can't be written");
}

} // namespace

int main(int count, char** values) {
    const fs::path headers = values[1], bundle = values[2];
    std::map<std::string, std::map<std::string, Texts>> languages;
    for (const fs::path file : std::span(values + 3, values + count))
        languages[file.parent_path().filename()][file.stem()] = read(file);

    const auto& english = languages["en"];
    for (auto& [language, tables] : languages) {
        for (const auto& [table, texts] : english) tables[table]; // a table that is missing lacks all keys
        for (const auto& [table, texts] : tables)
            compare(fs::path(language) / (table + ".json"), texts,
                    english.contains(table) ? english.at(table) : Texts());
    }
    if (hasFailed) return 1;

    fs::create_directories(headers);
    std::string all = "#pragma once\n";
    for (const auto& [table, texts] : english) {
        write(headers / (table + ".h"), header(table, texts));
        all += fmt::format("#include \"Localizations/{}.h\"\n", table);
    }
    write(headers / "AllTables.h", all);

    fs::remove_all(bundle);
    for (const fs::path file : std::span(values + 3, values + count)) {
        fs::path folder = bundle / (file.parent_path().filename().string() + ".lproj");
        fs::create_directories(folder);
        fs::copy_file(file, folder / file.filename());
    }
    return hasFailed;
}
