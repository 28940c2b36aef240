/*
 * Exercises the JSON layer and the text helpers through small types declared with the coding
 * macros. The main path takes one long text that fills a record of many field types, reads it, and
 * writes it back to the very same text; the failure cases alter one piece of that text and compare
 * the full error, path included. Further tests cover variants written as one-key objects, upgrades
 * from an older key, and limits on depth, key count and number of fields. The last ones check
 * Base64, UTF-8 and duration texts on their own.
 */
#include "coding/Json.h"
#include "coding/Text.h"

#include <ctime>
#include <gtest/gtest.h>

using namespace coding;

namespace {

CODING_ENUM(Color, std::string_view, (red, "R"), (static_, "S"))
CODING_ENUM(Level, int, (low, 1), (high, 5))

struct Inner {
    int number = 0;
    std::optional<Level> level;
    CODING_RECORD(Inner, number, level)
};

struct Everything {
    // These cases go by their names. The underscore that keeps `default_` from being a keyword is
    // dropped in the JSON, where it is "default".
    CODING_NESTED_ENUM_NAMES(Kind, plain, default_)
    bool flag = false;
    // Eight bits, so that -128 is the last value to fit and -129 must be refused instead of
    // wrapping round.
    std::int8_t small = 0;
    std::uint64_t large = 0;
    double real = 0;
    std::string text;
    platform::Bytes bytes;
    platform::Date date;
    platform::Uuid uuid;
    Color color{};
    Kind kind{};
    std::vector<Inner> list;
    std::map<std::string, int> map;
    // Stays empty in the round trip: a missing key reads as no value, and no value writes no key.
    std::optional<std::string> absent;
    CODING_RECORD_KEYS(Everything, (flag, "flag"), (small, "Small"), (large, "large"), (real, "real"), (text, "text"),
                       (bytes, "bytes"), (date, "date"), (uuid, "uuid"), (color, "color"), (kind, "kind"),
                       (list, "list"), (map, "map"), (absent, "absent"))
};

struct Pause {
    std::uint64_t seconds = 0;
    CODING_CASE(Pause, "pause", seconds)
};
struct Resume {
    CODING_CASE(Resume, "resume")
};
struct SetMask {
    std::int64_t value = 0;
    CODING_CASE_KEYS(SetMask, "setMask", (value, "_0"))
};
using Command = std::variant<Pause, Resume, SetMask>;

struct Renamed {
    int today = 0;
    int later = 7;
    std::shared_ptr<Renamed> previous;
    CODING_RECORD(Renamed, today, later, previous)
    static constexpr std::string_view codingDefaults[] = {"later"};
    // Runs before the fields are read, so it can fill in `today` from the older `before`. A text
    // that already has `today` is left alone, which keeps an old key from overriding a new one.
    static platform::Result<> codingUpgrade(Json& json, const Path& path) {
        if (json.contains("today") || !json.contains("before")) return {};
        if (json["before"] == 0) return platform::fail(decodingError(DecodingError::Kind::dataCorrupted, path, "old"));
        json["today"] = json["before"];
        return {};
    }
};

const std::string everything =
    R"({"flag":true,"Small":-128,"large":18446744073709551615,"real":1.5,"text":"a\"ü","bytes":"AP8=","date":-1,)"
    R"("uuid":"A0000000-0000-4000-8000-00000000000F",)"
    R"("color":"S","kind":"default","list":[{"number":7},{"number":8,"level":5}],"map":{"a":1}})";

} // namespace

TEST(JsonTest, RecordsGoOutAndComeBackInDeclaredOrder) {
    auto record = fromJson<Everything>(everything);
    ASSERT_TRUE(record) << record.error().text();
    EXPECT_EQ(record->kind, Everything::Kind::default_);
    EXPECT_EQ(record->list[1].level, Level::high);
    // The text has -1, counted from the start of 2001, which is 978307200 s after 1970; one second
    // earlier is 978307199.
    EXPECT_EQ(record->date.secondsSince1970, 978307199);
    // Compares texts, so key order, number form and the omission of empty optionals all have to
    // match.
    EXPECT_EQ(toJson(*record), everything);
}

TEST(JsonTest, MalformedInputFailsAtItsPlace) {
    struct {
        std::string_view from, to, error;
    } cases[] = {
        {R"("flag":true)", R"("flag":1)", "flag: expected a Boolean, found number"},
        {R"("flag":true)", R"("flag":null)", "flag: expected a Boolean, found null"},
        {R"("flag":true,)", "", "flag: missing"},
        {"-128", "-129", "Small: does not fit"},
        {"-128", "1.5", "Small: not a whole number that fits"},
        {"-128", "true", "Small: expected a number, found boolean"},
        {"18446744073709551615", "-1", "large: does not fit"},
        {"AP8=", "AP8", "bytes: not valid Base64"},
        {"000F", "00F", "uuid: not a UUID"},
        {R"("S")", R"("X")", "color: no case has this raw value"},
        {R"("level":5)", R"("level":6)", "list[1].level: no case has this raw value"},
        {R"({"a":1})", "[]", "map: expected an object, found array"},
    };
    for (const auto& c : cases) {
        std::string text = everything;
        // `from` has to occur in the text: replace throws out_of_range when find returns npos.
        text.replace(text.find(c.from), c.from.size(), c.to);
        auto record = fromJson<Everything>(text);
        ASSERT_FALSE(record) << text;
        EXPECT_EQ(record.error().text(), c.error);
        // The error must still be found as a DecodingError, not just carry the right words.
        EXPECT_NE(record.error().as<DecodingError>(), nullptr);
    }
    // The second line has two spaces, the key up to column 12, the colon, a space and the value in
    // columns 15 to 22, so the stray x is at 23. The full comparison also shows that the value
    // stays out of the message.
    EXPECT_EQ(parse("{\n  \"password\": \"s3cret\"x}").error().text(), "not valid JSON at line 2, column 23");
    EXPECT_FALSE(parse("{"));
    EXPECT_FALSE(parse("{} {"));
    // Parsing stops after the first value and leaves the rest unread. The brace within the string
    // must not be taken for its end.
    EXPECT_EQ(textOf(*parse(R"({"a":"}"} {)", Rest::ignored)), R"({"a":"}"})");
    // 512 levels are the most that may be nested; one more is refused.
    EXPECT_TRUE(parse(std::string(512, '[') + std::string(512, ']')));
    EXPECT_FALSE(parse(std::string(513, '[') + std::string(513, ']')));
}

TEST(JsonTest, ObjectsMayHaveManyKeys) {
    const auto keys = [](int count) {
        std::string text;
        for (int i = 0; i < count; ++i) text += "\"" + std::to_string(i) + "\":0,";
        return text;
    };
    // 500 levels with 600 numbered keys each make 300,000 as well, and stay below the nesting
    // limit.
    constexpr int count = 300'000, depth = 500;
    std::string nested;
    for (int i = 0; i < depth; ++i) nested += R"({"in":)";
    nested += "0";
    for (int i = 0; i < depth; ++i) nested += "," + keys(count / depth) + R"("last":0})";

    const std::clock_t begin = std::clock(); // of this process alone
    const auto json = parse("{" + keys(count) + R"("1":7})"); // of two values, the last one counts
    const auto inner = parse(nested);
    // A look at all earlier keys for each one would take a minute, and so would a copy of what lies within.
    EXPECT_LT((std::clock() - begin) / CLOCKS_PER_SEC, 10);
    ASSERT_TRUE(json && inner);
    // The keys run from 0 to 299999, so the second "1" replaces a value and adds no entry.
    EXPECT_EQ(json->size(), count);
    EXPECT_EQ(json->at("1"), 7);
    // Holds only if keys keep the order of their arrival: "in" comes first at each level, then the
    // numbers, then "last".
    EXPECT_EQ(textOf(*inner), nested);
}

TEST(JsonTest, MessagesAreObjectsWithOneKey) {
    for (std::string text : {R"({"pause":{"seconds":60}})", R"({"resume":{}})", R"({"setMask":{"_0":-5}})"}) {
        auto command = fromJson<Command>(text);
        ASSERT_TRUE(command) << command.error().text();
        EXPECT_EQ(toJson(*command), text);
    }
    // A key that names no case is passed over when exactly one other does. Below, no known key and
    // two known keys both fail.
    EXPECT_TRUE(fromJson<Command>(R"({"resume":{},"foreign":1})"));
    for (std::string text : {R"({})", R"({"foreign":{}})", R"({"resume":{},"pause":{"seconds":1}})"})
        EXPECT_EQ(fromJson<Command>(text).error().text(), "Invalid number of keys found, expected one.");
    // Even a case without fields needs an object as its value.
    EXPECT_FALSE(fromJson<Command>(R"({"resume":null})"));
}

TEST(JsonTest, OlderFormsAreUpgradedAndDefaultsKept) {
    // A null for `later` counts as missing because codingDefaults lists it, so the initial 7
    // stays. The inner record goes through the same steps and keeps its own 2.
    EXPECT_EQ(toJson(*fromJson<Renamed>(R"({"before":3,"later":null,"previous":{"today":1,"later":2}})")),
              R"({"today":3,"later":7,"previous":{"today":1,"later":2}})");
    EXPECT_EQ(fromJson<Renamed>(R"({"today":1,"previous":{"before":0}})").error().text(), "previous: old");
}

#define TEN(m) m##0, m##1, m##2, m##3, m##4, m##5, m##6, m##7, m##8, m##9
// Pastes two digits onto the name, so HUNDRED(a) lists a00 to a99. The commas let one list serve
// both as declarators and as macro arguments.
#define HUNDRED(m)                                                                                                     \
    TEN(m##0), TEN(m##1), TEN(m##2), TEN(m##3), TEN(m##4), TEN(m##5), TEN(m##6), TEN(m##7), TEN(m##8), TEN(m##9)
struct Large {
    std::optional<int> HUNDRED(a), HUNDRED(b);
    CODING_RECORD(Large, HUNDRED(a), HUNDRED(b))
};

TEST(JsonTest, RecordsMayHaveHundredsOfFields) {
    Large large;
    large.b99 = 1;
    EXPECT_EQ(toJson(large), R"({"b99":1})");
    EXPECT_EQ(fromJson<Large>(R"({"b99":1})"), large);
}

TEST(TextTest, Base64AndNumbers) {
    for (auto [plain, coded] :
         {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}}) {
        EXPECT_EQ(base64(platform::bytesOf(plain)), coded);
        EXPECT_EQ(platform::textOf(*fromBase64(coded)), plain);
    }
    // These bytes are "+/8=" in the usual alphabet. The URL form swaps the first two characters
    // and keeps the padding, and fromBase64 refuses it below.
    EXPECT_EQ(base64Url(platform::Bytes{0xfb, 0xff}), "-_8=");
    // Padding is checked strictly: too little, too much, in the middle, or followed by more data.
    for (auto bad : {"Zg=", "Z===", "Zm=v", "Zg==Zg==", "-_8="}) EXPECT_FALSE(fromBase64(bad)) << bad;
    EXPECT_EQ(hex(platform::Bytes{0x00, 0xff}), "00ff");
    EXPECT_EQ(shortest(0.1), "0.1");
    EXPECT_EQ(shortest(2), "2.0");
}

TEST(TextTest, WellFormedUtf8) {
    for (std::string good : {"", "a", "\u00e9", "\ud7ff", "\U0010ffff"}) EXPECT_TRUE(isUtf8(platform::bytesOf(good)));
    // A lone continuation, overlong forms, a surrogate, beyond the last character, cut short.
    for (std::string bad :
         {"\x80", "\xc1\xbf", "\xe0\x9f\xbf", "\xf0\x8f\xbf\xbf", "\xed\xa0\x80", "\xf4\x90\x80\x80", "\xe2\x82"})
        EXPECT_FALSE(isUtf8(platform::bytesOf(bad))) << hex(platform::bytesOf(bad));
}

TEST(TextTest, Durations) {
    using namespace std::chrono_literals;
    // The smallest duration is -2^63 ns, whose positive counterpart does not fit the same type, so
    // the sign can't simply be turned. Zero minutes stay once hours are written: 1h0m.
    for (auto [duration, text] : std::vector<std::pair<platform::Duration, std::string>>{
             {0s, "0s"},
             {7ns, "7ns"},
             {1500ns, "1.5µs"},
             {25ms, "25ms"},
             {1500ms, "1.5s"},
             {-90s, "-1m30s"},
             {1h + 1ns, "1h0m0.000000001s"},
             {platform::Duration::min(), "-2562047h47m16.854775808s"}})
        EXPECT_EQ(durationText(duration), text);
}
