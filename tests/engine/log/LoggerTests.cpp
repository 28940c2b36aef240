#include "engine/log/Logger.h"

#include <gmock/gmock.h>

using namespace engine;
using log::Level;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::MatchesRegex;

namespace {

struct Recorder final : log::Handler, std::enable_shared_from_this<Recorder> {
    explicit Recorder(Level from) : from(from) {}
    bool Enabled(const platform::Context&, Level level) const override { return level >= from; }
    platform::Result<> Handle(const platform::Context&, const log::Record& record) override {
        lines.push_back(record.message);
        identifiers.push_back(std::get<log::Loggable>(record.attributes.at(0).value).GlobalTransactionID);
        return {};
    }
    std::string Identifier() const override { return "recorder"; }
    std::shared_ptr<log::Handler> WithAttrs(const log::Attributes& attributes) override {
        for (const auto& attribute : attributes)
            keys.push_back(attribute.key + "=" + std::get<std::string>(attribute.value));
        return shared_from_this();
    }
    std::shared_ptr<log::Handler> WithGroup(const std::string&) override { return shared_from_this(); }

    const Level from;
    std::vector<std::string> lines, identifiers, keys;
};

} // namespace

TEST(LoggerTest, GivesEachRecordToTheHandlersThatWantIt) {
    auto all = std::make_shared<Recorder>(Level::debug);
    auto errors = std::make_shared<Recorder>(Level::error);
    log::Logger logger;
    logger.ServiceName = "tellun";
    logger.Country = "NL";
    ASSERT_TRUE(logger.Construct());
    logger.AddHandler(all);
    logger.AddHandler(errors);
    EXPECT_THAT(all->keys, ElementsAre("service_name=tellun", "country=NL"));

    const log::Logger before = log::Logger::Default();
    logger.SetAsDefault();
    log::Loggable request;
    log::Debug(request, "{} stays as it is");
    log::Error("port {}", 443);
    log::Error(request, "same request");
    before.SetAsDefault();
    log::Debug("not for these");

    EXPECT_THAT(all->lines, ElementsAre("{} stays as it is", "port 443", "same request"));
    EXPECT_THAT(errors->lines, ElementsAre("port 443", "same request"));
    // A request's lines share their identifier; other lines have one of their own.
    EXPECT_THAT(all->identifiers[0], MatchesRegex("req-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-"
                                                  "[0-9a-f]{12}"));
    EXPECT_EQ(all->identifiers[0], all->identifiers[2]);
    EXPECT_NE(all->identifiers[0], all->identifiers[1]);

    const std::string identifier = request.GlobalTransactionID;
    auto again = request.SetGlobalTransactionID();
    ASSERT_FALSE(again);
    EXPECT_EQ(again.error().text(), "x-global-transaction-id already set");
    EXPECT_EQ(request.GlobalTransactionID, identifier);
}

TEST(LoggerTest, AFloodOfOneKindLeavesRoomForTheOthers) {
    auto all = std::make_shared<Recorder>(Level::debug);
    log::Logger logger;
    ASSERT_TRUE(logger.Construct());
    logger.AddHandler(all);
    const log::Logger before = log::Logger::Default();
    logger.SetAsDefault();
    const auto flood = [](int lines) {
        for (int i = 0; i < lines; ++i) log::Error("junk {}", i);
    };
    flood(100'000);
    log::Error("important");
    while (!all->lines.back().starts_with("junk")) flood(1); // until a second has passed
    before.SetAsDefault();

    EXPECT_LT(all->lines.size(), 1'000u);
    EXPECT_THAT(all->lines, Contains("important"));
    EXPECT_THAT(all->lines, Contains(EndsWith(" (more like this are only counted)")));
    EXPECT_THAT(all->lines.back(), MatchesRegex("junk 0 \\(and [0-9]+ more like this\\)"));
}
