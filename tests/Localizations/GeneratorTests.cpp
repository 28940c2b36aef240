#include "TemporaryFolder.h"

#include <array>
#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>

/// What the build says to some tables, as "en/Menu.json" and their content.
static std::string complaints(const std::map<std::string, std::string>& tables) {
    TemporaryFolder folder;
    std::string command = "cd " + folder.path().string() + " && " LOCALIZATIONS_GENERATOR " headers bundle";
    for (const auto& [file, json] : tables) {
        std::filesystem::create_directories((folder.path() / file).parent_path());
        std::ofstream(folder.path() / file) << json;
        command += " " + file;
    }
    std::string output;
    FILE* pipe = ::popen((command + " 2>&1").c_str(), "re");
    for (std::array<char, 1000> part; std::size_t size = std::fread(part.data(), 1, part.size(), pipe);)
        output.append(part.data(), size);
    return output + (::pclose(pipe) == 0 ? "built" : "failed");
}

TEST(LocalizationsGeneratorTest, ALanguageHasWhatEnglishHas) {
    const std::string english = R"({"a": "%@ of %@", "b": "B"})";
    struct {
        const char *german, *complaint;
    } cases[] = {
        {R"({"b": "B", "a": "%2$@ von %1$@"})", "built"},
        {R"({"a": "%@ von %@"})", "de/T.json: error: \"b\" is missing\nfailed"},
        {R"({"a": "%@ von %@", "b": "B", "c": "C"})", "de/T.json: error: \"c\" is no key of the English table\nfailed"},
        {R"({"a": "%@ von %lld", "b": "B"})", "de/T.json: error: \"a\" has other placeholders than in English\nfailed"},
        {R"({"a": "%@ von %@", "b": "B", "b": "C"})", "de/T.json: error: \"b\" stands there twice\nfailed"},
    };
    for (const auto& c : cases) EXPECT_EQ(complaints({{"en/T.json", english}, {"de/T.json", c.german}}), c.complaint);
    EXPECT_EQ(complaints({{"en/T.json", english}, {"de/U.json", "{}"}}),
              "de/T.json: error: \"a\" is missing\nde/T.json: error: \"b\" is missing\nfailed");
}
