#include "KRModels/locations/ClusterSelection.h"
#include "KRModels/locations/LocationSelectionConfig.h"
#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(ClusterSelection, ReadsWhatOlderVersionsStored) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("0f3c5a6e-0000-4000-8000-00000000000a")", R"({"cluster":"0F3C5A6E-0000-4000-8000-00000000000A"})"},
        {R"("optimalLocation")", R"({"optimal":"optimalLocation"})"},
        {R"("de")", R"({"country":"DE"})"},
        {R"("éé")", R"({"country":"ÉÉ"})"},
        {R"({"cluster":"x","region":"EU","optimal":"none"})", R"({"region":"EU"})"},
        {R"({"cluster":"0F3C5A6E-0000-4000-8000-00000000000A","country":"de"})", R"({"country":"de"})"},
        {R"("deu")", nullptr},
        {R"("OptimalLocation")", nullptr},
        {R"("")", nullptr},
        {R"(7)", nullptr},
        {R"({"optimal":"none"})", nullptr},
    };
    for (const auto& [stored, again] : cases) {
        auto selection = coding::fromJson<ClusterSelection::Storable>(stored);
        ASSERT_EQ(selection.has_value(), again != nullptr) << stored;
        if (selection) {
            EXPECT_EQ(coding::toJson(*selection), again);
        }
    }
}

TEST(LocationCellType, ReadsTheFirstKeyThatItKnowsAndWritesNoPassingCells) {
    EXPECT_EQ(coding::fromJson<LocationCellType>(R"({"search":true,"region":false,"header":99})").value(),
              LocationCellType::region);
    for (const char* bad : {"{}", R"({"search":true})", R"({"header":15})", R"({"optimal":true})"})
        EXPECT_FALSE(coding::fromJson<LocationCellType>(bad)) << bad;
    std::vector<LocationSelectionConfig> favourites{{platform::Uuid(), LocationCellType::generic}};
    EXPECT_FALSE(coding::encode(favourites).is_discarded());
    favourites.push_back({platform::Uuid(), LocationCellType::search});
    EXPECT_TRUE(coding::encode(favourites).is_discarded());
}
