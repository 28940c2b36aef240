/*
 * Checks how the application's databases are opened, migrated, encrypted and observed. The
 * migration test writes a file as an older version left it, kills a first migration halfway, then
 * opens the file normally and looks at what became of each object. Another test holds the stored
 * properties of each class against a fixed list, so that a changed class can't go out under an
 * unchanged schema version. The rest compare a user's encrypted database with the plain one and
 * try to observe a file that is no database.
 */
#include "KRModels/AppFoundation/AppRealm.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/features/BreachAlerts.h"
#include "KRModels/features/OrvantaIDConversationDBO.h"
#include "KRModels/features/OrvantaIDNumber.h"
#include "KRModels/features/OrvantaIDProfile.h"
#include "KRModels/locations/LocationCluster.h"
#include "OnDisk.h"

#include <csignal>
#include <gtest/gtest.h>

using namespace kestovane;
using platform::store::Existing;
using platform::store::objectClass;

namespace {

/// Classes as they were before they had today's properties.
namespace former {

// The macros get the same bare name as today's class, so the migration meets it as an older form
// of that class. It has no totalLeaks, which must therefore read 0 after the migration.
struct AlertEmailDBO {
    std::string id;
    std::string email;
    std::string status;
    CODING_RECORD(AlertEmailDBO, id, email, status)
    STORED_CLASS(AlertEmailDBO, id)
};

struct OrvantaIDConversationDBO {
    std::string id;
    std::int64_t unreadCount = 3; // no longer there
    CODING_RECORD(OrvantaIDConversationDBO, id, unreadCount)
    STORED_CLASS(OrvantaIDConversationDBO, id)
};

} // namespace former

/// Writes the shared database as a program of that version has left it.
void writeFile(std::uint64_t version) {
    // A copy of the real configuration, so file and location stay right while version and classes
    // are changed. The file of the previous case has to go first, or it would be opened instead of
    // a new one.
    auto configuration = *AppRealmConfiguration::getConfig();
    std::filesystem::remove(configuration.file);
    configuration.schemaVersion = version;
    configuration.classes = {&objectClass<OrvantaIDProfile>(), &objectClass<LocationCluster>(),
                             &objectClass<OrvantaIDNumber>(), &objectClass<AlertSsnDBO>(),
                             &objectClass<former::AlertEmailDBO>()};
    // Version 17 is the last one written with the former conversation class; of the cases below,
    // 11 alone falls under it.
    const bool isOld = version <= 17;
    configuration.classes.push_back(isOld ? &objectClass<former::OrvantaIDConversationDBO>()
                                          : &objectClass<OrvantaIDConversationDBO>());
    auto realm = Realm::open(configuration);
    ASSERT_TRUE(realm) << realm.error().text();
    // A failed ASSERT leaves just this lambda, so the test is marked as failed but the remaining
    // objects are still saved.
    auto save = [&](const auto& object) { ASSERT_TRUE((*realm)->save(object, Existing::replaced)); };

    OrvantaIDProfile profile;
    profile.id = "profile";
    save(profile);
    LocationCluster location;
    location.id = "location";
    // Differs from the value the migration sets, true, so the test can tell a reset object from an
    // untouched one. "Other" and 7 below serve the same end.
    location.isAvailable = false;
    save(location);
    OrvantaIDNumber number;
    number.providerName = "Other";
    save(number);
    AlertSsnDBO ssn;
    ssn.totalLeaks = 7;
    ssn.ssnNumber = "078-05-1120";
    save(ssn);
    save(former::AlertEmailDBO{"e", "alice@example", "active"});
    if (isOld) return save(former::OrvantaIDConversationDBO{"c"});
    OrvantaIDConversationDBO conversation;
    conversation.id = "c";
    conversation.lastMessageId = "m";
    save(conversation);
}

} // namespace

TEST(AppRealm, OlderFilesAreBroughtUpToDate) {
    // What must be found after opening a file of each version. From 11 the profile is dropped and
    // the location becomes available again; from 18 both are kept but the provider's name is
    // replaced; from 21 the name stays and the leaks are set to 0; from 26 everything stays as
    // saved.
    const struct {
        std::uint64_t version;
        std::size_t profiles;
        std::string lastMessageId;
        bool isAvailable;
        std::string providerName;
        std::int64_t totalLeaks;
    } cases[] = {
        {11, 0, "", true, "KestovaneMobile1", 0},
        {18, 1, "m", false, "KestovaneMobile1", 0},
        {21, 1, "m", false, "Other", 0},
        {26, 1, "m", false, "Other", 7},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.version);
        writeFile(expected.version);

        // A migration that is killed before its end is as if it had not begun.
        EXPECT_EQ(inAnotherProcess([] {
                      auto configuration = *AppRealmConfiguration::getConfig();
                      // The original function is copied into the closure before the assignment
                      // replaces it. It does its whole work first, so the process dies with
                      // changes made but not yet committed.
                      configuration.migrate = [migrate = configuration.migrate](auto& file) {
                          auto done = migrate(file);
                          ::raise(SIGKILL);
                          // Never reached, but it gives the closure its return type.
                          return done;
                      };
                      Realm::open(configuration);
                      return 0;
                  }),
                  -1);

        // Must find the old version intact after the killed attempt and migrate it from the start.
        auto opened = getAppRealm();
        ASSERT_TRUE(opened) << opened.error().text();
        Realm& realm = **opened;
        EXPECT_EQ(realm.all<OrvantaIDProfile>()->size(), expected.profiles);
        const auto conversation = realm.all<OrvantaIDConversationDBO>()->at(0);
        // Joins both fields into one check: "cm" when the message was kept, "c" when there was
        // none.
        EXPECT_EQ(conversation.id + conversation.lastMessageId, "c" + expected.lastMessageId);
        EXPECT_EQ(realm.all<LocationCluster>()->at(0).isAvailable, expected.isAvailable);
        EXPECT_EQ(realm.all<OrvantaIDNumber>()->at(0).providerName, expected.providerName);
        const auto ssn = realm.all<AlertSsnDBO>()->at(0);
        EXPECT_EQ(ssn.totalLeaks, expected.totalLeaks);
        EXPECT_EQ(ssn.ssnNumber, "078-05-1120");
        const auto email = realm.all<AlertEmailDBO>()->at(0);
        EXPECT_EQ(email.email, "alice@example");
        EXPECT_EQ(email.totalLeaks, 0);
    }
}

TEST(AppRealm, AChangedClassNeedsANewVersion) {
    // What stands in the files of users who have this version.
    constexpr std::uint64_t version = 29;
    // Each text lists a class's properties in stored order, separated by spaces, so a renamed,
    // added, removed or merely moved property makes the comparison fail.
    const std::map<std::string_view, std::string> columns = {
        {"LocationCluster", "id load type hostname countryCode country location tags isUnrestricted connectionsCount "
                            "pubKey vpnProtocol regionCode flagUrl region lastConnectionDate countryHasSingleLocation "
                            "userCreatedLocation isDeleted isDedicatedIpRetired exitLocation viaLocation "
                            "unrestrictedServers dedicatedServerId dedicatedServerIp isAvailable"},
        {"UnrestrictedServer", "id entry"},
        {"DedicatedIPToken", "token cluster userId validTill keychainAccount"},
        {"DBNetworkProfile", "name type unrestrictedHost prefetchedLocations portScanData preferredTransport "
                             "preferredLinkMTU"},
        {"AlertEmailDBO", "id status lastCheckedAt createdAt updatedAt email newLeaksCount totalLeaks"},
        {"AlertCreditCardDBO", "id status lastCheckedAt newLeaksCount totalLeaks cardNumber"},
        {"AlertSsnDBO", "id status lastCheckedAt newLeaksCount totalLeaks ssnNumber"},
        {"OrvantaIDNumber", "id servicesEnabled number providerName"},
        {"OrvantaIDProfile", "id firstName middleName lastName gender birthDate address emails"},
        {"OrvantaIDConversationDBO",
         "id senderNumber lastMessageText lastMessageDate lastMessageId hasBeenRead errorCode"},
        {"NotificationCenterMessageEntity",
         "messageId campaignId createdAt expiresAt saveToInbox read priorityLevel title subtitle "
         "icon htmlString messageStyle conditions"},
        {"NotificationCenterEventEntity",
         "id eventTypeRaw messageId deviceId platform appPackageName createdAt clickedUrl retryCount"},
        {"WebContentBlockerDeviceConfigDBO", "id deviceId userId protection enabled categories state"},
        {"WebContentBlockerCategoryDBO", "id name bitwiseFlag deviceId userId rules slug type"},
    };
    const std::string advice =
        "Files of version " + std::to_string(version) +
        " don't have what you have changed, and nothing could be saved into them. Raise Constants::realmSchemaVersion: "
        "then they get it when they are opened. Where their objects need another value than a new one has, add it to "
        "`migrate` in AppRealm.cpp. Then write the version and the changed classes into this test.";
    EXPECT_EQ(Constants::realmSchemaVersion, version) << advice;
    const auto configuration = *AppRealmConfiguration::getConfig();
    for (const auto* stored : configuration.classes) {
        std::string properties;
        for (std::string_view property : stored->properties)
            properties.append(properties.empty() ? "" : " ").append(property);
        const auto found = columns.find(stored->name);
        // A class that isn't in the list is compared with an empty text, so a newly added one
        // fails as well until it is entered here.
        EXPECT_EQ(properties, found == columns.end() ? "" : found->second) << stored->name << ": " << advice;
    }
}

TEST(AppRealm, EveryUserHasAFileThatOnlyTheInstallationReads) {
    const auto user = *platform::Uuid::parse("e621e1f8-c36c-495a-93fc-0c247a3e6e5f");
    auto configuration = *AppRealmConfiguration::getEncryptedConfig(user);
    const std::string name = configuration.file.filename();
    // Leaves 128 characters in front of ".realm".
    EXPECT_EQ(name.size(), 134u);
    // The name has to come out the same for the same user in every version, or the existing file
    // would no longer be found.
    EXPECT_TRUE(name.starts_with("6a48ca6c") && name.ends_with("2f04c01.realm")) << name;

    AlertCreditCardDBO card;
    card.cardNumber = "4111 1111 1111 1111";
    LocationCluster location;
    location.hostname = "visited.example";
    // Both databases get the same objects and must both return the full card number. The card's id
    // was never set, so it is found under the empty one.
    for (auto& realm : {*getSecureAppRealm(user), *getAppRealm()}) {
        ASSERT_TRUE(realm->save(card, Existing::replaced));
        ASSERT_TRUE(realm->save(location, Existing::replaced));
        EXPECT_EQ((*realm->find<AlertCreditCardDBO>(""))->cardNumber, card.cardNumber);
    }
    EXPECT_FALSE(contentOf(configuration.file).contains("visited"));
    // Shows that the search works: the same host name that is hidden in the encrypted file can be
    // read in the plain one.
    EXPECT_TRUE(contentOf(*Constants::appRealmUrl()).contains("visited"));
    // The card number may not be readable here, even though the plain database has just returned
    // it.
    EXPECT_FALSE(contentOf(*Constants::appRealmDirectory()).contains("4111"));

    // Only the key is exchanged, so the refusal comes from the key and not from a missing file.
    configuration.key = AppRealmConfiguration::getEncryptedConfig(platform::Uuid())->key;
    EXPECT_FALSE(Realm::open(configuration));
}

TEST(AppRealm, ObserversNeedADatabase) {
    std::filesystem::create_directories(*Constants::appRealmDirectory());
    // The file exists but can't be opened as a database, so observe() must report failure and
    // never call back. Once it is removed, a new one can be created and observing succeeds.
    std::ofstream(*Constants::appRealmUrl()) << std::string(10'000, '?');
    EXPECT_FALSE(AppRealm::observe<OrvantaIDNumber>([](const auto&) { FAIL(); }));
    std::filesystem::remove(*Constants::appRealmUrl());
    EXPECT_TRUE(AppRealm::observe<OrvantaIDNumber>([](const auto&) {}));
}
