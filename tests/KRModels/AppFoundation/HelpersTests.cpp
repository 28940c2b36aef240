// The small helpers that all frameworks share.

#include "KRModels/AppFoundation/Collections.h"
#include "KRModels/AppFoundation/CountryCodes.h"
#include "KRModels/AppFoundation/EmptyValue.h"
#include "KRModels/AppFoundation/KeyedArchive.h"
#include "KRModels/AppFoundation/ResultHelpers.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Result;

TEST(CollectionsTest, CommonElementsAndSafePlaces) {
    using Lists = std::vector<std::vector<int>>;
    // Order and repeats do not matter for sameness, so {1, 2} equals {2, 1, 1}. A single list has
    // nothing to be compared with and gives false twice. Two empty lists are the same and yet have
    // no element in common.
    const struct {
        Lists lists;
        bool haveCommon, areSame;
    } cases[] = {{{{1, 2}, {2, 3}, {2}}, true, false},
                 {{{1}, {2}}, false, false},
                 {{{1, 2}, {2, 1, 1}}, true, true},
                 {{{1}}, false, false},
                 {{}, false, false},
                 {{{}, {}}, false, true}};
    for (const auto& [lists, haveCommon, areSame] : cases) {
        EXPECT_EQ(nestedCollectionsHaveAtLeastOneCommonElement(lists), haveCommon);
        EXPECT_EQ(containsAtLeastTwoCollectionsWithSameElements(lists), areSame);
    }
    std::vector<int> items = {1, 2};
    // Two items have the places 0 and 1. Places outside give a null pointer, a negative one
    // included; inside, the pointer leads into the container itself, so writing through it changes
    // the item.
    EXPECT_EQ(safe(items, 2), nullptr);
    EXPECT_EQ(safe(items, -1), nullptr);
    *safe(items, 1) = 5;
    EXPECT_EQ(items, (std::vector{1, 5}));
    const std::map<int, std::string> map = {{1, "a"}, {2, "b"}, {3, "c"}};
    // Keys 1 and 3 both become 1, and their values are joined in the order of the old keys: "a"
    // and "c" give "ac". Key 2 becomes 0 and keeps "b".
    EXPECT_EQ(
        mapKeys(map, [](int key) { return key % 2; }, std::plus()), (std::map<int, std::string>{{0, "b"}, {1, "ac"}}));
}

TEST(CountryCodesTest, CodesAndLists) {
    // Lower case is accepted. "-" stands in for no result, which is what unknown, empty and
    // two-letter input gives.
    const struct {
        const char *from, *to;
    } cases[] = {{"usa", "US"}, {"ALA", "AX"}, {"XKK", "-"}, {"", "-"}, {"de", "-"}};
    for (const auto& [from, to] : cases) EXPECT_EQ(CountryCodes::alpha3ToAlpha2(from).value_or("-"), to);
    EXPECT_EQ(CountryCodes::alpha2ToAlpha3("gb"), "GBR");
    // The ISO code of the United Kingdom is GB; UK is not taken as another name for it.
    EXPECT_EQ(CountryCodes::alpha2ToAlpha3("UK"), std::nullopt);

    // The text is split at commas and blanks around the parts are dropped. Case counts here,
    // unlike in the conversion of codes. The empty parts of ",," do not match an empty region, and
    // a missing list contains nothing.
    const struct {
        std::optional<std::string> list;
        const char* region;
        bool contains;
    } lists[] = {{"US, DE ,FR", "DE", true}, {"US,DE", "de", false}, {",,", "", false}, {{}, "DE", false}};
    for (const auto& [list, region, contains] : lists)
        EXPECT_EQ(CountryCodes::regionListContains(list, region), contains) << region;
    EXPECT_TRUE(CountryCodes::regionListContains(std::optional(std::vector<std::string>{" LT "}), "LT"));
}

TEST(ResultHelpersTest, AlternativesAreOnlyCalledWhenNeeded) {
    using namespace ResultHelpers;
    const platform::Error broken("broken");
    const Result<int> good = 1, bad = platform::fail(broken);
    // Ends the test program if it is called, so handing it over proves that the alternative was
    // left alone. The return type is spelled out because the body returns nothing to deduce it
    // from.
    auto never = []() -> int { std::abort(); };
    EXPECT_EQ(recover(good, never), 1);
    EXPECT_EQ(recover(bad, [] { return 2; }), 2);
    EXPECT_TRUE(fanout(bad, never).error().is(broken));
    EXPECT_EQ(*fanout(good, [] { return 'a'; }), std::pair(1, 'a'));
    // The second function may itself return a Result; its error then becomes the error of the
    // pair.
    EXPECT_TRUE(fanout(good, [&]() -> Result<int> { return platform::fail(broken); }).error().is(broken));
    // The function returns a Result as well, and map gives it back unwrapped instead of nesting
    // one in the other. With n = 1 the text is a single "x".
    EXPECT_EQ(map(good, [](int n) -> Result<std::string> { return std::string(n, 'x'); }), "x");
    EXPECT_EQ(map(Result<>(), [] { return 3; }), 3);
    EXPECT_EQ(analysis(Result<>(), [] { return "done"; }, [](const auto&) { return "failed"; }), std::string("done"));
    EXPECT_TRUE(resultOf(std::optional<int>(), [&] { return broken; }).error().is(broken));

    const platform::Error placed = error("text", {"file", "function", 7});
    EXPECT_EQ(placed.text(), "text");
    EXPECT_EQ(placed.domain(), errorDomain);
    // The place travels inside the error as a CallSite and can be taken out by its type.
    EXPECT_EQ(placed.as<CallSite>()->line, 7u);
}

TEST(EmptyValueTest, OfOptionals) {
    using namespace EmptyValue;
    EXPECT_EQ(valueOrEmpty(std::optional<std::string>()), "");
    EXPECT_EQ(valueOrEmpty(std::optional<bool>()), false);
    // Zero counts as empty for numbers, as "" does for texts.
    EXPECT_EQ(nilIfEmpty(0), std::nullopt);
    EXPECT_EQ(nilIfEmpty(std::string("a")), "a");
    EXPECT_TRUE(isEmpty(std::optional(std::vector<int>())));
    // 3 > 3 is false, so the value is dropped.
    EXPECT_EQ(filter(std::optional(3), [](int n) { return n > 3; }), std::nullopt);
}

namespace {
CODING_ENUM_NAMES(CodingKeys, count, name, hosts)
}

TEST(KeyedArchiveTest, ValuesComeBackUnderTheirKeys) {
    using namespace KeyedArchive;
    platform::PropertyMap archive;
    encode(archive, 5, CodingKeys::count);
    encode(archive, std::optional<std::string>("a"), CodingKeys::name);
    encode(archive, platform::PropertyList{"b", "c"}, CodingKeys::hosts);
    EXPECT_EQ(decodeInteger(archive, CodingKeys::count), 5);
    // A number can be read as a truth value; 5 is not zero and so is true.
    EXPECT_TRUE(decodeBool(archive, CodingKeys::count));
    EXPECT_EQ(decodeObject<std::string>(archive, CodingKeys::name), "a");
    EXPECT_EQ(decodeObjects<std::string>(archive, CodingKeys::hosts), (std::vector<std::string>{"b", "c"}));
    // The list holds strings. Asking for integers gives no list at all, not an empty one.
    EXPECT_FALSE(decodeObjects<std::int64_t>(archive, CodingKeys::hosts));
    // Encoding an empty optional also replaces what stood under the key: the "a" from above can no
    // longer be read.
    encode(archive, std::optional<std::string>(), CodingKeys::name);
    EXPECT_FALSE(decodeObject<std::string>(archive, CodingKeys::name));
}
