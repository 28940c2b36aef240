/*
 * Stores objects and their links in real SQLite files in a temporary folder, reads them back,
 * observes them, and puts the files through damage, a full disk and killed writers. The records
 * come first, then a fixture whose open() uses the configuration as it stands at that moment, so a
 * test changes the configuration before it opens. A second store on the same file plays another
 * program. Where a process must die, or needs a disk of its own, the work is done in a child that
 * reports by its exit status or a pipe.
 */
#include "OnDisk.h"
#include "TemporaryFolder.h"
#include "coding/Record.h"
#include "platform/Channel.h"
#include "platform/Random.h"
#include "platform/store/ObjectStore.h"

#include <csignal>
#include <gtest/gtest.h>
#include <poll.h>
#include <sched.h>
#include <sqlite3.h>
#include <sys/mount.h>

using namespace platform;
using namespace platform::store;
using namespace std::chrono_literals;

namespace {

// The key may be absent, but absence counts as one key: a second Note without an id replaces the
// first.
struct Note {
    std::optional<std::string> id;
    std::string text;
    CODING_RECORD(Note, id, text)
    STORED_CLASS(Note, id)
};

struct City {
    std::string name;
    CODING_RECORD(City, name)
    STORED_CLASS(City, name)
};

// Has no key and is no class of the configuration, so it exists only as a value within a Person.
// Its city is a link to an object with a key of its own.
struct Street {
    std::string name;
    std::optional<int> number;
    bool isQuiet = true;
    Link<City> city;
    CODING_RECORD(Street, name, number, isQuiet, city)
};

struct Person {
    Uuid id;
    std::string name;
    std::int64_t age = 0;
    double height = 1;
    bool isNice = true;
    Date born;
    std::optional<std::string> nick;
    std::optional<Date> seen;
    std::optional<Street> home;
    std::vector<Street> past;
    std::vector<std::string> words;
    std::map<std::string, std::string> notes;
    Link<Person> friend_;
    std::vector<Link<Person>> children;
    std::string secret;
    CODING_RECORD(Person, id, name, age, height, isNice, born, nick, seen, home, past, words, notes, friend_, children,
                  secret)
    STORED_CLASS(Person, id)
    static constexpr std::string_view storedKept[] = {"seen"};
    // Age keeps its stored value when a person is saved only because another one links to it.
    // Seen, named above, is kept then too, and also when the person itself is saved as refreshed.
    static constexpr std::string_view storedKeptThroughLinks[] = {"age"};
    // Must not be readable in the file even when the file as a whole is not encrypted.
    static constexpr std::string_view storedSealed[] = {"secret"};
};

void writeTo(const std::filesystem::path& file, const std::string& content) {
    std::ofstream(file, std::ios::binary | std::ios::trunc) << content;
}

SecretBytes randomKey(std::size_t size) {
    SecretBytes key(size);
    EXPECT_TRUE(fillRandom(key));
    return key;
}

// The folder has to be declared before the configuration, whose initializer asks it for its path.
class ObjectStoreTest : public testing::Test {
protected:
    TemporaryFolder folder;
    ObjectStore::Configuration configuration{
        .file = folder.path() / "objects.db",
        .key = randomKey(64),
        .propertyKey = randomKey(32),
        .classes = {&objectClass<Person>(), &objectClass<Note>(), &objectClass<City>()}};

    // A failure is recorded and gives nullptr, but does not end the test; whoever goes on after a
    // possible failure has to check the pointer.
    std::shared_ptr<ObjectStore> open() {
        auto store = ObjectStore::open(configuration);
        if (!store) ADD_FAILURE() << store.error().text();
        return store.value_or(nullptr);
    }
};

// Two persons made with the same number are the same stored object, whatever their names.
Person person(std::uint8_t id, std::string name) {
    Person person;
    person.id.bytes[0] = id;
    person.name = std::move(name);
    return person;
}

} // namespace

TEST_F(ObjectStoreTest, ObjectsComeBackAsTheyWereStored) {
    // The length is given because the text has a zero byte inside, where a plain literal would
    // end. The last letter takes two bytes in UTF-8, which makes four.
    Person full = person(1, std::string("a\0ü", 4));
    full.age = std::numeric_limits<std::int64_t>::min();
    full.height = 0.1;
    full.isNice = false;
    full.born = {-1.5};
    // Empty is not the same as absent: this nick must come back as an empty text, and the number 0
    // of the second past street must not turn into none.
    full.nick = "";
    full.seen = Date{2};
    full.home = Street{"Main", 5, true, City{"Rome"}};
    full.past = {{"First", {}, false}, {"", 0}};
    full.words = {"x", ""};
    full.notes = {{"k", "v"}};
    full.friend_ = person(2, "friend");
    full.children = {person(3, "c1"), person(4, "c2")};
    full.secret = "s";
    const Person plain = person(5, "");
    auto store = open();
    for (const Person& object : {full, plain}) {
        auto saved = store->save(object, Existing::replaced);
        ASSERT_TRUE(saved) << saved.error().text();
    }
    auto found = open()->find<Person>(full.id);
    ASSERT_TRUE(found) << found.error().text();
    EXPECT_EQ(**found, full);
    EXPECT_EQ((*found)->children[1]->name, "c2");
    EXPECT_EQ(**store->find<Person>(plain.id), plain);
    // An unknown id is no failure: the result succeeds and holds an empty optional, which is why
    // the lines above need two stars.
    EXPECT_EQ(*store->find<Person>(Uuid::random()), std::nullopt);
}

TEST_F(ObjectStoreTest, LinksMayGoInCircles) {
    auto a = std::make_shared<Person>(person(1, "a"));
    auto b = std::make_shared<Person>(person(2, "b"));
    a->friend_ = b;
    b->friend_ = a;
    b->children = {a, b};
    auto store = open();
    auto saved = store->save(*a, Existing::replaced);
    // The circle is cut before the assertion, which would leave the test at once and skip these
    // lines.
    a->friend_ = {}; // or neither is ever released
    b->children = {};
    ASSERT_TRUE(saved) << saved.error().text();

    auto people = *store->all<Person>();
    ASSERT_EQ(people.size(), 2u);
    // From a, three friends lead to b, a and b. From b, the second child is b itself, the first
    // child of that is a, and the friend of a is b.
    EXPECT_EQ(people[0].friend_->friend_->friend_->name, "b");
    EXPECT_EQ(people[1].children[1]->children[0]->friend_->name, "b");

    // What was read goes back without harm, however far from where it began.
    Person far = people[0];
    while (far.friend_) far = *far.friend_;
    // The loop above ends only because the links that were read stop at some depth. The empty
    // friend found there must not be stored as if the real one had been taken away.
    EXPECT_TRUE(store->save(far, Existing::replaced));
    EXPECT_EQ(*store->all<Person>(), people);

    EXPECT_TRUE(store->remove<Person>(people[1].id));
    people = *store->all<Person>();
    ASSERT_EQ(people.size(), 1u);
    // Removing b has also emptied the link that led to it.
    EXPECT_FALSE(people[0].friend_);

    // Where everybody knows everybody, there are more ways than anyone could follow.
    Person crowd = person(0, "");
    for (std::uint8_t id = 1; id <= 50; ++id) crowd.children.push_back(person(id, "one of many"));
    ASSERT_TRUE(store->save(crowd, Existing::replaced));
    crowd = **store->find<Person>(crowd.id);
    people = *store->all<Person>();
    for (Person& one : people) {
        // All 51 people now have the same 50 children. Three steps from one of them are already 50
        // * 50 * 50 = 125,000 ways, so neither saving nor reading can follow each one separately.
        one.children = crowd.children;
        ASSERT_TRUE(store->save(one, Existing::replaced));
    }
    // The children keep the order in which they were added, from id 1 on, so place 10 holds id 11.
    EXPECT_EQ(store->all<Person>()->at(7).children[8]->children[9]->children[10]->id, person(11, "").id);
}

TEST_F(ObjectStoreTest, SavingChangesOnlyWhatItIsToldTo) {
    auto store = open();
    Person stored = person(1, "old");
    stored.seen = Date{5};
    stored.age = 7;
    ASSERT_TRUE(store->save(stored, Existing::replaced));
    // Same id as the stored person, but without seen and with age 0, so the old values can only
    // come from the store.
    const Person fresh = person(1, "new");
    // A person who is gone reads as a default one, so the comparison fails on an empty name
    // instead of reading an empty optional.
    auto now = [&] {
        Person found = *store->find<Person>(stored.id)->or_else([] { return std::optional<Person>(Person()); });
        return std::pair(found.name, found.seen);
    };
    EXPECT_TRUE(store->save(fresh, Existing::kept));
    EXPECT_EQ(now(), std::pair(std::string("old"), stored.seen));

    Person parent = person(2, "parent");
    // This child was not read from the store, so its name counts as news and is written, while
    // seen and age stay as they were.
    parent.children = {fresh};
    EXPECT_TRUE(store->save(parent, Existing::replaced));
    EXPECT_EQ(now(), std::pair(std::string("new"), stored.seen));
    EXPECT_EQ((*store->find<Person>(stored.id))->age, 7);

    // A parent that was read before a child changed does not undo that, nor bring back one that is gone.
    parent = **store->find<Person>(parent.id);
    EXPECT_TRUE(store->save(person(1, "newer"), Existing::refreshed));
    EXPECT_TRUE(store->save(parent, Existing::replaced));
    EXPECT_EQ(now(), std::pair(std::string("newer"), stored.seen));
    // Saved directly and as replaced, the person loses even the seen that links and refreshing had
    // spared.
    EXPECT_TRUE(store->save(fresh, Existing::replaced));
    EXPECT_EQ(now(), std::pair(std::string("new"), std::optional<Date>()));
    EXPECT_TRUE(store->remove<Person>(fresh.id));
    EXPECT_TRUE(store->save(parent, Existing::replaced));
    EXPECT_EQ(*store->find<Person>(fresh.id), std::nullopt);

    // In another database it comes with its parent.
    configuration.file = folder.path() / "others.db";
    // That the child was read earlier says nothing about this file, so it is written here and not
    // taken for unchanged or removed.
    EXPECT_TRUE(open()->save(parent, Existing::replaced));
    EXPECT_EQ((*open()->find<Person>(parent.id))->children[0]->name, "new");

    // Also in one that was made anew in its old place, where it may get the number of the removed file.
    parent = **open()->find<Person>(parent.id);
    // Without the pause the new file could have both the number and the time of the removed one
    // and pass for it; the child would then be left out.
    Clock::system().sleepFor(10ms); // file systems count time in steps
    std::filesystem::remove(configuration.file);
    EXPECT_TRUE(open()->save(parent, Existing::replaced));
    EXPECT_EQ((*open()->find<Person>(parent.id))->children[0]->name, "new");

    // One object may lack an optional key.
    for (const Note& note : {Note{{}, "a"}, Note{"", "b"}, Note{{}, "c"}, Note{"x", "a"}})
        EXPECT_TRUE(store->save(note, Existing::replaced));
    // Sorted by text. Four saves leave three notes, since "c" replaced "a" under the absent id,
    // while the empty id is a key of its own.
    EXPECT_EQ(*store->all(&Note::text), (std::vector<Note>{{"x", "a"}, {"", "b"}, {{}, "c"}}));
    EXPECT_EQ((*store->find<Note>(std::nullopt))->text, "c");

    // A failure returned from the function undoes the whole transaction, including a removal that
    // had succeeded within it.
    EXPECT_FALSE(store->transaction([&]() -> Result<> {
        EXPECT_TRUE(store->removeAll<Note>());
        return fail("changed my mind");
    }));
    EXPECT_EQ(store->all<Note>()->size(), 3u);
}

TEST_F(ObjectStoreTest, ObserversHearWhatHasChanged) {
    auto store = open();
    for (std::uint8_t id : {1, 2, 3}) ASSERT_TRUE(store->save(person(id, "a"), Existing::replaced));
    Channel<ObjectChange<Person>> heard(10);
    const Context patience = Context().withTimeout(5s);
    Queue queue("observer");
    auto observer = store->observe<Person>(queue, [&](const auto& change) {
        EXPECT_TRUE(queue.isCurrent());
        heard.tryPut(*change);
    });
    ASSERT_TRUE(observer);
    // The first change arrives without a save after observe() and brings the people who were
    // already there.
    EXPECT_EQ(heard.take(patience)->objects.size(), 3u);

    using Places = std::vector<std::size_t>;
    auto other = open(); // as another program would
    ASSERT_TRUE(other->save(person(2, "b"), Existing::refreshed));
    auto change = heard.take(patience);
    EXPECT_EQ(change->objects[1].name, "b");
    EXPECT_EQ(std::tuple(change->deleted, change->inserted, change->modified),
              std::tuple(Places{}, Places{}, Places{1}));

    // Neither this save nor the next may be heard. If one were, the take below would get it in
    // place of the transaction's change.
    ASSERT_TRUE(other->save(Note{}, Existing::replaced));                   // another class
    ASSERT_TRUE(other->save(person(2, "b"), Existing::replaced)); // as it was
    ASSERT_TRUE(other->transaction([&]() -> Result<> {
        EXPECT_TRUE(other->remove<Person>(person(3, "").id));
        EXPECT_TRUE(other->remove<Person>(person(1, "").id));
        EXPECT_TRUE(other->save(person(2, "c"), Existing::replaced));
        return other->save(person(4, "d"), Existing::replaced);
    }));
    change = heard.take(patience);
    // Deleted places count in the old list, the others in the new one. Of 1, 2, 3 the places 0 and
    // 2 go; in the new list 2, 4 the inserted 4 is at place 1 and the modified 2 at place 0.
    EXPECT_EQ(std::tuple(change->deleted, change->inserted, change->modified),
              std::tuple(Places{0, 2}, Places{1}, Places{0}));

    observer.reset();
    ASSERT_TRUE(store->removeAll<Person>());
    // The queue runs its work in order, so a call still waiting there would have reached the
    // channel before this returns.
    queue.sync([] {});
    EXPECT_EQ(heard.size(), 0u);
}

TEST_F(ObjectStoreTest, WhatCantBeOpenedStaysAsItIs) {
    {
        // The end of the block closes the store, so the file is complete when it is read below and
        // has no log beside it.
        auto store = open();
        for (int id = 0; id < 50; ++id)
            ASSERT_TRUE(store->save(person(static_cast<std::uint8_t>(id), std::string(1000, 'x')), Existing::replaced));
        ASSERT_TRUE(store->save(person(50, std::string(50'000, 'x')), Existing::replaced)); // fills the last pages
    }
    const std::string file = contentOf(configuration.file);
    const ObjectStore::Configuration good = configuration;
    auto damaged = [&](std::size_t place) {
        // Flips one bit in the good content, whatever an earlier case did to the file. The place
        // is captured by value, as the parameter is gone when this runs.
        return [&, place] { writeTo(configuration.file, std::string(file).replace(place, 1, 1, file[place] ^ 1)); };
    };
    const struct {
        const char* what;
        std::function<void()> change;
        // The expected error code of SQLite, or 0 for ErrNewerSchema; the loop uses it to tell the
        // two kinds apart.
        std::int64_t code;
    } cases[] = {
        {"another key", [&] { configuration.key = randomKey(64); }, SQLITE_NOTADB},
        {"no key", [&] { configuration.key = {}; }, SQLITE_NOTADB},
        {"damage at the beginning", damaged(100), SQLITE_CORRUPT},
        {"damage", damaged(file.size() / 2), SQLITE_CORRUPT},
        {"a lost page",
         [&] {
             // A page takes 4096 bytes and the overhead of its seal. Zeros in place of the last
             // one keep the length of the file right, so only the content can show the loss.
             constexpr std::size_t page = 4096 + Sealer::overhead;
             writeTo(configuration.file, std::string(file).replace(file.size() - page, page, page, '\0'));
         },
         SQLITE_CORRUPT},
        {"an older program", [&] { configuration.schemaVersion = 0; }, 0},
    };
    for (const auto& [what, change, code] : cases) {
        SCOPED_TRACE(what);
        change();
        const std::string before = contentOf(configuration.file);
        auto store = ObjectStore::open(configuration);
        // Opening does not read every page, so damage further back may show only when all people
        // are read.
        const auto failure = store ? (*store)->all<Person>().error() : store.error();
        EXPECT_EQ(failure.code(), code) << failure.text();
        EXPECT_EQ(failure.is(ErrNewerSchema), code == 0);
        // Assigning a failure releases the store, so the checks that follow also cover what
        // closing might have written or left beside the file.
        store = fail("closed");
        EXPECT_EQ(contentOf(configuration.file), before);
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
        configuration = good;
        writeTo(configuration.file, file);
    }
    EXPECT_EQ(open()->all<Person>()->size(), 51u);
}

TEST_F(ObjectStoreTest, AHalfWrittenFirstPageIsTakenFromTheLog) {
    EXPECT_EQ(inAnotherProcess([&] {
                  // A local store would be closed on return, and closing moves the log into the
                  // file and removes it; nothing would be left to restore the page from.
                  static const auto store = open(); // and its log is still there when the process ends
                  return store->save(person(1, "a"), Existing::replaced) ? 0 : 1;
              }),
              0);
    std::string file = contentOf(configuration.file);
    // Bytes 1000 to 1999 lie within the first page, which is longer than 4096 bytes.
    writeTo(configuration.file, file.replace(1000, 1000, 1000, '?'));
    EXPECT_EQ(open()->all<Person>()->size(), 1u);
}

TEST_F(ObjectStoreTest, AFullDiskTakesNothingOfWhatIsStored) {
    const int status = inAnotherProcess([&] {
        // A disk of its own, which nobody else sees.
        if (::unshare(CLONE_NEWNS) != 0 || ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
            ::mount("tmpfs", folder.path().c_str(), "tmpfs", 0, "size=1m") != 0)
            return 77;
        std::size_t stored = 0;
        {
            auto store = open();
            // The count goes up only after a save that succeeded, so it is the number of people to
            // be found later. Fewer than 210 times 5000 bytes fit into 1 MiB, so the one-byte ids
            // do not repeat.
            for (;; ++stored) {
                auto saved =
                    store->save(person(static_cast<std::uint8_t>(stored), std::string(5000, 'x')), Existing::replaced);
                if (saved) continue;
                EXPECT_EQ(saved.error().code(), SQLITE_FULL) << saved.error().text();
                break;
            }
            EXPECT_GT(stored, 10u);
            EXPECT_EQ(store->all<Person>()->size(), stored);
        }
        // The first store is closed by now, so this one has to open what is on the disk, with the
        // disk still as full.
        EXPECT_EQ(open()->all<Person>()->size(), stored);
        // Failures recorded in this process are unknown to the parent, so they travel as the exit
        // status.
        return testing::Test::HasFailure() ? 1 : 0;
    });
    if (status == 77) GTEST_SKIP() << "NOT TESTED: a disk of its own needs root";
    EXPECT_EQ(status, 0);
}

namespace {

// Transaction N of a program that is killed stores two people of age N, in one of 20 places.

Result<> storeTwo(ObjectStore& store, std::int64_t number) {
    // Both people get the same age and differ only in the second byte of the id. Number 47 goes to
    // place 7 with names of 5000 letters; the changing lengths make transactions of different
    // sizes.
    return store.transaction([&]() -> Result<> {
        Person one = person(static_cast<std::uint8_t>(number % 20), std::string(number % 7 * 1000, 'x'));
        one.age = number;
        if (auto done = store.save(one, Existing::replaced); !done) return done;
        one.id.bytes[1] = 1;
        return store.save(one, Existing::replaced);
    });
}

/// The number of the last transaction, -1 before the first; nothing when some of what was stored is missing.
std::optional<std::int64_t> lastStored(ObjectStore& store) {
    auto people = store.all(&Person::age);
    if (!people) return std::nullopt;
    const std::int64_t last = people->empty() ? -1 : people->back().age;
    // After transaction 4 there are 2 * 5 = 10 people. From transaction 19 on there are always 40,
    // because new ones replace those of 20 transactions before.
    if (std::ssize(*people) != 2 * std::min<std::int64_t>(last + 1, 20)) return std::nullopt;
    // Going back from the end, the age falls by one every two people: with 25 as the last, 25, 25,
    // 24, 24 and so on down to 6, 6. A transaction stored by half breaks this row.
    for (std::int64_t i = 0; i < std::ssize(*people); ++i)
        if ((*people)[people->size() - 1 - i].age != last - i / 2) return std::nullopt;
    return last;
}

} // namespace

TEST_F(ObjectStoreTest, AKilledProgramLeavesEveryFinishedTransaction) {
    open();
    // One process reads all the time.
    int stop[2];
    // Closing the write end ends the reader's poll; until then it times out every millisecond and
    // the store is read once more. The writers inherit that end too, but are dead before it is
    // closed.
    ASSERT_EQ(::pipe(stop), 0);
    const pid_t reader = ::fork();
    if (reader == 0) {
        ::close(stop[1]);
        auto store = open();
        pollfd end{stop[0], POLLIN, 0};
        while (::poll(&end, 1, 1) == 0)
            if (!store || !lastStored(*store)) ::_exit(1);
        ::_exit(0);
    }
    ::close(stop[0]);

    std::int64_t stored = -1;
    for (int round = 0; round < 100; ++round) {
        int pipe[2];
        ASSERT_EQ(::pipe(pipe), 0);
        const pid_t writer = ::fork();
        if (writer == 0) {
            // Opened after the fork, since an SQLite connection must not be carried into a child.
            // The parent's own store of the last round is closed by then.
            auto store = open();
            // The number is sent only after its transaction has finished, so the parent may demand
            // everything that it reads.
            for (std::int64_t next = stored + 1; store && storeTwo(*store, next); ++next)
                if (::write(pipe[1], &next, sizeof next) != sizeof next) break;
            ::_exit(1);
        }
        ::close(pipe[1]);
        std::int64_t finished = -1;
        // Waits for one to five transactions, depending on the round, so that the kill comes at
        // different points.
        for (int i = 0; i <= round % 5; ++i) ASSERT_EQ(::read(pipe[0], &finished, sizeof finished), 8);
        ::kill(writer, SIGKILL);
        ::waitpid(writer, nullptr, 0);
        // Reads the reports that were still in the pipe up to its end, which comes because both
        // write ends are closed; finished keeps the last number.
        while (::read(pipe[0], &finished, sizeof finished) > 0) {
        }
        ::close(pipe[0]);

        auto store = open();
        ASSERT_TRUE(store);
        stored = lastStored(*store).value_or(-1);
        // The store may be ahead by a transaction that was finished but not yet reported, never
        // behind. A store that is not whole gives -1 and fails here, as at least one number was
        // read.
        ASSERT_GE(stored, finished) << "round " << round;
    }
    ::close(stop[1]);
    // Starts as something other than 0, so a waitpid that fails can't pass for a reader that ended
    // well.
    int status = -1;
    ::waitpid(reader, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(ObjectStoreTest, NothingOfASecretStandsOnTheDisk) {
    for (bool isEncrypted : {true, false}) {
        if (!isEncrypted) configuration.key = {};
        configuration.file = folder.path() / (isEncrypted ? "a" : "b") / "objects.db";
        auto store = open();
        ASSERT_TRUE(store->transaction([&]() -> Result<> {
            for (int id = 0; id < 200; ++id) {
                Person one = person(static_cast<std::uint8_t>(id), "open-name" + std::string(20'000, 'x'));
                one.secret = "secret-text";
                if (auto done = store->save(one, Existing::replaced); !done) return done;
            }
            return {};
        }));
        // To sort this much takes temporary files, unless they are refused.
        auto sorted = store->all(&Person::name);
        ASSERT_TRUE(sorted) << sorted.error().text();
        EXPECT_EQ(sorted->back().secret, "secret-text");
        // The store is still open here. When a process closes a file it loses its locks on it,
        // SQLite's included, so another process does the reading.
        EXPECT_EQ(inAnotherProcess([&] {
                      const std::string content = contentOf(configuration.file.parent_path());
                      return content.contains("secret-text") | content.contains("open-name") << 1 |
                             content.contains("Person") << 2;
                  }),
                  isEncrypted ? 0 : 6);
    }
}
