#include "KRModels/Settings/CleanableKeys.h"
#include "KRModels/Settings/KRSettings.h"
#include "TemporaryFolder.h"
#include "platform/Channel.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Bytes;
using platform::Property;

namespace {

Bytes json(std::string_view text) { return Bytes(text.begin(), text.end()); }

struct SettingsTest : testing::Test {
    TemporaryFolder folder;
    UserDefaults store = platform::store::Preferences::open(folder.path() / "preferences.db").value();

    /// What a setting of type T with this default reads when `stored` is there.
    template <class T>
    T read(const Property& stored, T defaultValue = {}) {
        store->set("key", stored);
        return Setting<T>(store, "key", defaultValue).get();
    }
};

} // namespace

TEST_F(SettingsTest, ReadForgivinglyAndFallBackToTheirDefault) {
    EXPECT_EQ(read<bool>("YES"), true);
    EXPECT_EQ(read<bool>("0", true), false);
    EXPECT_EQ(read<bool>("maybe", true), true);
    EXPECT_EQ(read<bool>(2), true);
    EXPECT_EQ(read<std::int64_t>("+42"), 42);
    EXPECT_EQ(read<std::int64_t>("4.2", 7), 7);
    EXPECT_EQ(read<std::int64_t>(4.9), 4);
    EXPECT_EQ(read<double>("1.5"), 1.5);
    EXPECT_EQ(read<double>(" 1.5", 9), 9);
    EXPECT_EQ(read<std::string>(42), "42");
    EXPECT_EQ(read<std::optional<platform::Date>>("1970"), std::nullopt);
    EXPECT_EQ(read<SettingListType>(2), SettingListType::help);
    EXPECT_EQ(read<SettingListType>(3, SettingListType::account), SettingListType::account);
    EXPECT_EQ((read<std::vector<std::string>>(json(R"(["a","b"])"))), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ((read<std::vector<std::string>>(platform::PropertyList{"a"}, {"default"})),
              std::vector<std::string>{"default"});
    Setting<std::set<SettingListType>> sections(store, "key");
    sections.set({SettingListType::help});
    EXPECT_EQ(sections.get(), std::set{SettingListType::help});
    EXPECT_EQ((read<std::set<std::string>>(json(R"(["b","a","b"])"))), (std::set<std::string>{"a", "b"}));
}

TEST_F(SettingsTest, ReportTheirChanges) {
    Setting<std::optional<std::int64_t>> number(store, "number");
    number.set(1);
    platform::Channel<std::optional<std::int64_t>> seen(10), changed(10);
    auto observer = number.observe([&](const auto& value) { seen.tryPut(value); });
    ObservedSetting<std::optional<std::int64_t>> observed(number, [&](const auto& value) { changed.tryPut(value); });
    EXPECT_EQ(seen.take(), 1);
    platform::Queue::main().sync([] {});
    number.set(1);
    number.set(std::nullopt);
    EXPECT_EQ(seen.take(), 1);
    EXPECT_EQ(seen.take().value(), std::nullopt);
    EXPECT_EQ(changed.take().value(), std::nullopt);
    EXPECT_EQ(store->get("number"), std::nullopt);
    EXPECT_EQ(observed.value(), std::nullopt);
}

TEST_F(SettingsTest, CleaningRemovesWhatBelongsToAUser) {
    KRSettings settings(nullptr, store);
    settings.vpn.pauseVpnEndDate.set(platform::Date{5});
    store->set("selectedClusterID", "x");
    store->set("vpn_isKillSwitchOn", true);
    store->set("vpnStats_postQuantumSecurity", true);
    settings.clean();
    EXPECT_EQ(store->get("selectedClusterID"), std::nullopt);
    EXPECT_EQ(store->get("vpn_isKillSwitchOn"), Property(false));
    EXPECT_EQ(store->get("newMessageAnalyticEventsToSend"), Property(json("[]")));
    EXPECT_NE(settings.vpn.pauseVpnEndDate.get(), std::nullopt);

    settings.fullClean();
    EXPECT_EQ(settings.vpn.pauseVpnEndDate.get(), std::nullopt);
    EXPECT_EQ(store->get("vpn_isKillSwitchOn"), std::nullopt);
    EXPECT_EQ(store->get("vpnStats_postQuantumSecurity"), Property(true));
}
