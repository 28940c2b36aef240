/*
 * Checks equality of apps and Wi-Fi networks, and the JSON form of the antivirus state, both
 * parsed directly and kept in the settings.
 */
#include "KRModels/Settings/StoredForm.h"
#include "KRModels/features/AntivirusState.h"
#include "KRModels/features/AppMetadata.h"
#include "KRModels/features/WiFiNetwork.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(AppMetadataTest, EqualBySignatureOrElseByPath) {
    auto app = [](AppMetadata::SigningId id, const char* path) { return AppMetadata{"", path, std::move(id)}; };
    auto signedAs = [](const char* id) { return AppMetadata::Identified{id}; };
    const AppMetadata::NoId none;
    // Ids decide only when both apps have one; otherwise the paths do. This equality is not
    // transitive: X at /p equals the app without an id at /p, which in turn equals Y at /p, yet X
    // and Y differ. An accented letter equals the letter plus a combining accent, but case counts.
    const struct {
        AppMetadata left, right;
        bool areEqual;
    } cases[] = {
        {app(signedAs("X"), "/p"), app(none, "/p"), true},
        {app(signedAs("X"), "/p"), app(signedAs("Y"), "/p"), false},
        {app(signedAs("X"), "/p"), app(signedAs("X"), "/q"), true},
        {app(none, "/p"), app(AppMetadata::UndefinedYet(), "/p"), true},
        {app(none, "/Caf\u00e9"), app(none, "/Cafe\u0301"), true},
        {app(none, "/p"), app(none, "/P"), false},
    };
    for (const auto& [left, right, areEqual] : cases)
        EXPECT_EQ(left == right, areEqual) << left.identifier() << right.path;
    EXPECT_EQ(AppMetadata::SigningId(signedAs("Caf\u00e9")), AppMetadata::SigningId(signedAs("Cafe\u0301")));
    EXPECT_EQ((WiFiNetwork{"Caf\u00e9"}), (WiFiNetwork{"Cafe\u0301"}));
}

TEST(AntivirusStateTest, StandsAsAnObject) {
    using enum AntivirusInitializationState;
    // The state is the key of an object, and its value has to be an object too. What is inside
    // that value is ignored, and so is b with its number, but a second key holding an object makes
    // the result empty.
    const struct {
        const char* json;
        std::optional<AntivirusInitializationState> state;
    } cases[] = {
        {R"({"initialized":{}})", initialized},
        {R"({"initialized":{"a":1},"b":2})", initialized},
        {R"({"initialized":{},"unknown":{}})", {}},
        {R"({"initialized":true})", {}},
        {R"({})", {}},
        {R"("initialized")", {}},
    };
    for (const auto& [json, state] : cases) {
        auto read = coding::fromJson<AntivirusInitializationState>(json);
        EXPECT_EQ(read ? std::optional(*read) : std::nullopt, state) << json;
    }
    // In the settings too.
    const auto stored = StoredForm<AntivirusInitializationState>::save(failureToInitialize);
    EXPECT_EQ(platform::textOf(*stored->as<platform::Bytes>()), R"({"failureToInitialize":{}})");
    EXPECT_EQ(StoredForm<AntivirusInitializationState>::load(*stored), failureToInitialize);
}
