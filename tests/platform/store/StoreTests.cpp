/*
 * Puts the stores to the test against real files in a temporary folder, often from several
 * processes at once, since what they promise concerns other programs, crashes and the disk. Work
 * for a second process goes through inAnotherProcess, whose result of 0 the tests compare with
 * success, or through a plain fork where the two sides must take turns or one must be killed.
 * Pipes and sockets then tell one process how far the other has come. Where disk content is
 * searched while a keychain is open, a separate process does the reading.
 */
#include "OnDisk.h"
#include "TemporaryFolder.h"
#include "platform/Bundle.h"
#include "platform/Channel.h"
#include "platform/store/InstallationSecret.h"
#include "platform/store/Keychain.h"
#include "platform/store/Preferences.h"
#include "platform/store/SharedNotifications.h"

#include <algorithm>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>

using namespace platform;
using namespace platform::store;
using namespace std::chrono_literals;

TEST(PreferencesTest, EveryKindOfValueIsSeenByAnotherProcess) {
    TemporaryFolder folder;
    const auto file = folder.path() / "suite" / "preferences.db";
    // The values sit at the edges of their kinds: 1 << 63 is one more than a signed 64-bit integer
    // holds, 0.1 has no exact binary form, and the text carries a zero byte. Its length is given
    // by hand because a C string would end at that zero: two bytes for the ü in UTF-8, the zero
    // and the x make 4.
    const PropertyMap values = {
        {"boolean", true},
        {"integer", -5},
        {"unsigned", std::uint64_t(1) << 63},
        {"real", 0.1},
        {"text", std::string("ü\0x", 4)},
        {"date", Date{1.5}},
        {"bytes", Bytes{0, 255}},
        {"list", PropertyList{1, "two", PropertyList{}}},
        {"map", PropertyMap{{"a", PropertyMap{}}, {"b", false}}},
    };
    EXPECT_EQ(inAnotherProcess([&] {
                  auto preferences = *Preferences::open(file);
                  for (const auto& [key, value] : values)
                      if (!preferences->set(key, value)) return 1;
                  return 0;
              }),
              0);
    auto preferences = *Preferences::open(file);
    // Opening the file again while a handle to it is held has to give an equal handle, not a
    // second store.
    EXPECT_EQ(preferences, Preferences::open(file).value());
    for (const auto& [key, value] : values) EXPECT_EQ(preferences->get(key), value) << key;

    std::vector<std::optional<Property>> seen;
    // Just two calls are expected: one with the new value, one with nullopt for the removal.
    // Removing "real" must not reach an observer of "text", and neither must the change made after
    // the reset.
    auto observer = preferences->observe("text", [&](const auto& value) { seen.push_back(value); });
    EXPECT_TRUE(preferences->set("text", "new"));
    EXPECT_TRUE(preferences->remove("text"));
    EXPECT_TRUE(preferences->remove("real"));
    observer.reset();
    EXPECT_TRUE(preferences->set("text", "unseen"));
    EXPECT_EQ(seen, (std::vector<std::optional<Property>>{Property("new"), std::nullopt}));
    EXPECT_EQ(preferences->get("real"), std::nullopt);

    struct stat status{};
    ::stat(file.c_str(), &status);
    // The mask drops the file type, which st_mode holds as well, and leaves the permissions: read
    // and write for the owner alone.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

TEST(PreferencesTest, NothingThatWasStoredIsLostWhenTheProcessIsKilled) {
    TemporaryFolder folder;
    const auto file = folder.path() / "preferences.db";
    // The rounds differ in how many numbers are awaited before the kill: round 0 waits for one,
    // round 9 for three, as 9 % 7 is 2 and the loop includes its bound. So the child dies at
    // various points of its work on one and the same file.
    for (int round = 0; round < 20; ++round) {
        int pipe[2];
        ASSERT_EQ(::pipe(pipe), 0);
        pid_t child = ::fork();
        if (child == 0) {
            auto preferences = *Preferences::open(file);
            for (int i = 0;; ++i) {
                // The number goes into the pipe only after set has succeeded, so whatever the
                // parent reads there was reported as stored. _exit keeps the child from running
                // the test program's own cleanup.
                if (!preferences->set("count", i)) ::_exit(1);
                if (::write(pipe[1], &i, sizeof i) != sizeof i) ::_exit(1);
            }
        }
        int stored = -1;
        for (int i = 0; i <= round % 7; ++i) ASSERT_EQ(::read(pipe[0], &stored, sizeof stored), int(sizeof stored));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        ::close(pipe[1]);
        // Numbers that were sent before the kill are still in the pipe, and the last of them is
        // the one that counts. The loop ends because both write ends are closed by now, the
        // child's by its death and the parent's just above; with one open, read would block
        // forever.
        while (::read(pipe[0], &stored, sizeof stored) > 0) {
        }
        ::close(pipe[0]);
        auto preferences = Preferences::open(file);
        ASSERT_TRUE(preferences) << preferences.error().text();
        // The store may be ahead of the pipe, as the kill can fall between set and write: 8 stored
        // and 7 reported is fine. A missing count becomes -1 and fails, since at least one number
        // was read.
        ASSERT_GE((*preferences)->get("count").value_or(-1).number<int>(), stored) << "round " << round;
    }
}

TEST(PreferencesTest, AProcessThatComesAndGoesLeavesTheOthersTheirStore) {
    TemporaryFolder folder;
    const auto file = folder.path() / "preferences.db";
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    pid_t child = ::fork();
    if (child == 0) {
        auto preferences = *Preferences::open(file);
        char signal = 0;
        // One byte each way fixes the order: the child stores and reports, the parent opens the
        // store and lets go of it, and only then does the child store again through the handle it
        // had all along.
        bool stored = preferences->set("first", 1) && ::write(ends[1], &signal, 1) == 1 &&
                      ::read(ends[1], &signal, 1) == 1 && preferences->set("second", 2);
        ::_exit(stored ? 0 : 1); // closes nothing
    }
    ::close(ends[1]);
    char signal = 0;
    // The parent has closed its copy of the child's end, so a child that dies early makes this
    // read return 0 instead of hanging the test.
    EXPECT_EQ(::read(ends[0], &signal, 1), 1);
    // The handle is a temporary and is gone at the end of the statement, while the child still has
    // the store open.
    EXPECT_TRUE((*Preferences::open(file))->set("other", 3));
    EXPECT_EQ(::write(ends[0], &signal, 1), 1);
    int status = -1;
    ::waitpid(child, &status, 0);
    ::close(ends[0]);
    EXPECT_EQ(status, 0);
    EXPECT_EQ((*Preferences::open(file))->get("second"), Property(2));
}

TEST(PreferencesTest, AProgramThatMayNotKeepAnyIsToldOnce) {
    TemporaryFolder folder;
    std::ofstream(folder.path() / "var"); // stands in the way, also for root
    // The root folder and the memory of having complained belong to the process, so a separate one
    // keeps them from the other tests.
    EXPECT_EQ(inAnotherProcess([&] {
                  folders::setRoot(folder.path());
                  testing::internal::CaptureStderr();
                  // Each || goes on only when the store before it could not be opened, so all
                  // three attempts are made, and the single line counted below has to cover them
                  // all.
                  const bool isOpen = Preferences::suite("group") || Preferences::standard() || Preferences::standard();
                  const std::string told = testing::internal::GetCapturedStderr();
                  return !isOpen && told.ends_with("/preferences: Not a directory\n") &&
                                 std::ranges::count(told, '\n') == 1
                             ? 0
                             : 1;
              }),
              0);
}

TEST(DatabaseTest, NothingOfATransactionOutlivesItsFailure) {
    TemporaryFolder folder;
    auto database = *Database::open(folder.path() / "file.db", "CREATE TABLE IF NOT EXISTS things (content)");
    // With SQLite's usual pages of 4096 bytes, ten pages are 40960 bytes, too few for the blob of
    // 100000.
    database->run("PRAGMA max_page_count = 10");
    EXPECT_FALSE(database->transaction([&]() -> Result<> {
        EXPECT_FALSE(database->run("INSERT INTO things VALUES (zeroblob(100000))")); // the disk is full
        // SQLite may roll a transaction back by itself when the disk is full. A statement that
        // still ran afterwards would be committed on its own, so this one has to be refused, and
        // the transaction has to fail although its body returns success.
        EXPECT_FALSE(database->run("INSERT INTO things VALUES (1)"));
        return {};
    }));
    EXPECT_EQ(*database->run("DELETE FROM things WHERE true"), 0);
}

TEST(KeychainTest, KeepsSecretsSealedAndFindsThemByReference) {
    TemporaryFolder folder;
    auto keychain = Keychain::open(folder.path());
    const std::string secret = "correct horse battery staple";
    const Bytes value(secret.begin(), secret.end());
    auto reference = keychain->save("service", "group", "alice", value);
    ASSERT_TRUE(reference) << reference.error().text();
    // Elsewhere, as closing its files here would end the keychain's locks on them.
    EXPECT_EQ(inAnotherProcess([&] { return contentOf(folder.path()).contains(secret); }), 0);

    EXPECT_EQ(inAnotherProcess([&] {
                  auto items = Keychain::open(folder.path())->find({.persistentReference = *reference});
                  return items && items->size() == 1 && items->front().account == "alice" &&
                                 items->front().value == value
                             ? 0
                             : 1;
              }),
              0);
    // Saving over an existing item replaces the value but keeps the reference, so references held
    // elsewhere stay good. Contrast add below, which refuses an item that is already there.
    EXPECT_EQ(keychain->save("service", "group", "alice", {1}), *reference);
    EXPECT_EQ(keychain->find({.service = "service"})->front().value, Bytes{1});
    EXPECT_EQ(keychain->add({.service = "service", .account = "alice", .accessGroup = "group"}).error().code(),
              keychainDuplicateItem);
    EXPECT_TRUE(keychain->add({.service = "service", .account = "bob"}));
    EXPECT_EQ(keychain->find({.service = "service"})->size(), 2u);
    EXPECT_TRUE(keychain->update({.account = "bob"}, {.label = "Bob"}));
    // Bob was added without a value, and the update named only a label: he is found by the new
    // label with an empty value.
    EXPECT_EQ(keychain->find({.label = "Bob"})->front().value, Bytes{});
    EXPECT_TRUE(keychain->remove({.service = "service"}));
    EXPECT_EQ(keychain->remove({.service = "service"}).error().code(), keychainItemNotFound);
    EXPECT_EQ(keychain->find({.persistentReference = *reference}).error().code(), keychainItemNotFound);
}

TEST(KeychainTest, NothingStaysOfWhatWasReplacedOrRemoved) {
    TemporaryFolder folder;
    auto keychain = Keychain::open(folder.path());
    auto reader = *Database::open(folder.path() / "keychain.db", ""); // another program has it open, too
    // What is sealed can't be predicted, so it is read from the table. There is one item at a time
    // here, hence one row.
    auto stored = [&] {
        std::string sealed;
        reader->run("SELECT value FROM items", {}, [&](const Row& row) { sealed = row.text(0); });
        return sealed;
    };
    auto isOnDisk = [&](const std::string& sealed) {
        return inAnotherProcess([&] { return contentOf(folder.path()).contains(sealed); }) != 0;
    };
    ASSERT_TRUE(keychain->save("service", "", "alice", {1}));
    const std::string first = stored();
    ASSERT_TRUE(keychain->save("service", "", "alice", {2}));
    const std::string second = stored();
    EXPECT_FALSE(isOnDisk(first));
    // This also proves the search itself: if it could not find the value that is present, the
    // absence of the first would mean nothing.
    EXPECT_TRUE(isOnDisk(second));
    ASSERT_TRUE(keychain->remove({.account = "alice"}));
    EXPECT_FALSE(isOnDisk(second));
}

TEST(KeychainTest, WhoeverReadsForLongHoldsNoWriteUp) {
    TemporaryFolder folder;
    auto keychain = Keychain::open(folder.path());
    ASSERT_TRUE(keychain->save("service", "", "alice", {1}));
    std::string sealed;
    {
        auto reader = *Database::open(folder.path() / "keychain.db", "");
        auto reading = *reader->prepare("SELECT value FROM items");
        // A statement that has given a row but is not finished keeps its read of the database
        // open, until the end of the block destroys it. The save and the find below have to get by
        // with that.
        ASSERT_TRUE(*reading.next());
        sealed = reading.row().text(0);
        const auto begun = std::chrono::steady_clock::now();
        EXPECT_TRUE(keychain->save("service", "", "alice", {2}));
        EXPECT_EQ(Keychain::open(folder.path())->find({.account = "alice"})->front().value, Bytes{2});
        EXPECT_LT(std::chrono::steady_clock::now() - begun, 5s);
    }
    auto next = Keychain::open(folder.path()); // takes away what the reader still needed
    EXPECT_EQ(inAnotherProcess([&] { return contentOf(folder.path()).contains(sealed); }), 0);
}

TEST(KeychainTest, ALostKeyLosesTheOldSecretsOnly) {
    TemporaryFolder folder;
    ASSERT_TRUE(Keychain::open(folder.path())->save("service", "", "alice", {1, 2, 3}));
    std::filesystem::remove(folder.path() / "keychain.key");
    auto keychain = Keychain::open(folder.path());
    // The item is still in the database, but nothing can unseal it without its key. A search that
    // matches nothing else reports that, while the one by service below leaves the item out
    // because bob's can be read.
    EXPECT_EQ(keychain->find({.account = "alice"}).error().code(), keychainAuthenticationFailed);
    EXPECT_TRUE(keychain->save("service", "", "bob", {5}));
    EXPECT_EQ(keychain->find({.service = "service"})->size(), 1u); // bob's
    EXPECT_TRUE(keychain->save("service", "", "alice", {4}));
    EXPECT_EQ(keychain->find({.account = "alice"})->front().value, Bytes{4});

    auto unusable = Keychain::open("/proc/nowhere");
    EXPECT_EQ(unusable->save("service", "", "alice", {1}).error().code(), keychainFailure);
}

TEST(InstallationSecretTest, ProcessesThatAskAtOnceGetTheSame) {
    TemporaryFolder folder;
    const auto secrets = folder.path() / "new" / "secrets";
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    const int count = 8;
    for (int i = 0; i < count; ++i) {
        // The parent goes on with the loop; a child falls through, does its work and leaves by
        // _exit, so it never forks in turn.
        if (::fork() != 0) continue;
        ::umask(0);
        auto secret = installationSecret(secrets, "key", 48);
        ::_exit(secret && ::write(ends[1], secret->data(), secret->size()) == 48 ? 0 : 1);
    }
    // All children are awaited before anything is read. That can't block them, as 8 secrets of 48
    // bytes are 384 bytes, which a pipe holds.
    for (int i = 0, status = 0; i < count; ++i) {
        ::wait(&status);
        EXPECT_EQ(status, 0);
    }
    auto secret = installationSecret(secrets, "key", 48);
    ASSERT_TRUE(secret) << secret.error().text();
    for (int i = 0; i < count; ++i) {
        SecretBytes heard(48);
        ASSERT_EQ(::read(ends[0], heard.data(), heard.size()), 48);
        EXPECT_EQ(heard, *secret);
    }
    ::close(ends[0]);
    ::close(ends[1]);

    EXPECT_NE(installationSecret(secrets, "other", 48), *secret);
    EXPECT_FALSE(installationSecret(secrets, "key", 32)); // is no secret of that size
    using std::filesystem::perms;
    // The children cleared their umask, so these permissions must come from the store's own doing
    // and not from the mask of whoever ran the test.
    EXPECT_EQ(std::filesystem::status(secrets).permissions(), perms::owner_all);
    EXPECT_EQ(std::filesystem::status(secrets.parent_path()).permissions() & perms::others_write, perms::none);
    EXPECT_EQ(std::filesystem::status(secrets / "key").permissions(), perms::owner_read | perms::owner_write);
    // One file for "key" and one for "other": the race of the children and the request for a wrong
    // size have left nothing else behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(secrets), {}), 2);
}

TEST(SharedNotificationsTest, ReachOtherProcessesUntilTheObserverEnds) {
    TemporaryFolder folder;
    folders::setRoot(folder.path());
    postShared("nobody.listens");
    Channel<int> heard(10);
    auto observer = observeShared("interface_changed", [&] { heard.tryPut(1); });
    ASSERT_TRUE(observer);
    auto other = observeShared("something_else", [&] { heard.tryPut(2); });
    auto post = [] {
        postShared("interface_changed");
        return 0;
    };
    inAnotherProcess(post);
    EXPECT_EQ(heard.take(Context().withTimeout(5s)), 1);
    auto late = observeShared("interface_changed", [] {}); // is no news to the others
    postShared("something_else");
    // Had the late observer's arrival been taken for a notification, a 1 would come out of the
    // channel before this 2.
    EXPECT_EQ(heard.take(Context().withTimeout(5s)), 2);
    observer.reset();
    inAnotherProcess(post);
    // Serves as a marker: once its 2 arrives first and the channel is empty, the post before it
    // has not reached the ended observer. This spares a wait for something that should not happen.
    postShared("something_else");
    EXPECT_EQ(heard.take(Context().withTimeout(5s)), 2);
    EXPECT_EQ(heard.size(), 0u);
}
