#include "TemporaryFolder.h"
#include "coding/Record.h"
#include "platform/Channel.h"
#include "platform/Random.h"
#include "platform/store/ObjectStore.h"

#include <gtest/gtest.h>

using namespace platform;
using namespace platform::store;
using namespace std::chrono_literals;

namespace {

struct Street {
    std::string name;
    std::optional<int> number;
    CODING_RECORD(Street, name, number)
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
    static constexpr std::string_view storedSealed[] = {"secret"};
};

struct Note {
    std::optional<std::string> id;
    std::string text;
    CODING_RECORD(Note, id, text)
    STORED_CLASS(Note, id)
};

SecretBytes randomKey(std::size_t size) {
    SecretBytes key(size);
    EXPECT_TRUE(fillRandom(key));
    return key;
}

class ObjectStoreTest : public testing::Test {
protected:
    TemporaryFolder folder;
    ObjectStore::Configuration configuration{.file = folder.path() / "objects.db",
                                             .key = randomKey(64),
                                             .propertyKey = randomKey(32),
                                             .classes = {&objectClass<Person>(), &objectClass<Note>()}};

    std::shared_ptr<ObjectStore> open() {
        auto store = ObjectStore::open(configuration);
        if (!store) ADD_FAILURE() << store.error().text();
        return store.value_or(nullptr);
    }
};

Person person(std::uint8_t id, std::string name) {
    Person person;
    person.id.bytes[0] = id;
    person.name = std::move(name);
    return person;
}

} // namespace

TEST_F(ObjectStoreTest, ObjectsComeBackAsTheyWereStored) {
    Person full = person(1, std::string("a\0ü", 4));
    full.age = std::numeric_limits<std::int64_t>::min();
    full.height = 0.1;
    full.isNice = false;
    full.born = {-1.5};
    full.nick = "";
    full.seen = Date{2};
    full.home = Street{"Main", 5};
    full.past = {{"First", {}}, {"", 0}};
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
    a->friend_ = {}; // or neither is ever released
    b->children = {};
    ASSERT_TRUE(saved) << saved.error().text();

    auto people = *store->all<Person>();
    ASSERT_EQ(people.size(), 2u);
    EXPECT_EQ(people[0].friend_->friend_->friend_->name, "b");
    EXPECT_EQ(people[1].children[1]->children[0]->friend_->name, "b");

    // What was read goes back without harm, however far from where it began.
    Person far = people[0];
    while (far.friend_) far = *far.friend_;
    EXPECT_TRUE(store->save(far, Existing::replaced));
    EXPECT_EQ(*store->all<Person>(), people);

    EXPECT_TRUE(store->remove<Person>(people[1].id));
    people = *store->all<Person>();
    ASSERT_EQ(people.size(), 1u);
    EXPECT_FALSE(people[0].friend_);
}

TEST_F(ObjectStoreTest, SavingChangesOnlyWhatItIsToldTo) {
    auto store = open();
    Person stored = person(1, "old");
    stored.seen = Date{5};
    ASSERT_TRUE(store->save(stored, Existing::replaced));
    const Person fresh = person(1, "new");
    auto now = [&] {
        Person found = *store->find<Person>(stored.id)->or_else([] { return std::optional<Person>(Person()); });
        return std::pair(found.name, found.seen);
    };
    EXPECT_TRUE(store->save(fresh, Existing::kept));
    EXPECT_EQ(now(), std::pair(std::string("old"), stored.seen));

    Person parent = person(2, "parent");
    parent.children = {fresh};
    EXPECT_TRUE(store->save(parent, Existing::replaced));
    EXPECT_EQ(now(), std::pair(std::string("new"), stored.seen));

    // A parent that was read before a child changed does not undo that.
    parent = **store->find<Person>(parent.id);
    EXPECT_TRUE(store->save(person(1, "newer"), Existing::refreshed));
    EXPECT_TRUE(store->save(parent, Existing::replaced));
    EXPECT_EQ(now(), std::pair(std::string("newer"), stored.seen));
    EXPECT_TRUE(store->save(fresh, Existing::replaced));
    EXPECT_EQ(now(), std::pair(std::string("new"), std::optional<Date>()));

    // One object may lack an optional key.
    for (const Note& note : {Note{{}, "a"}, Note{"", "b"}, Note{{}, "c"}, Note{"x", "a"}})
        EXPECT_TRUE(store->save(note, Existing::replaced));
    EXPECT_EQ(*store->all(&Note::text), (std::vector<Note>{{"x", "a"}, {"", "b"}, {{}, "c"}}));
    EXPECT_EQ((*store->find<Note>(std::nullopt))->text, "c");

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
    EXPECT_EQ(heard.take(patience)->objects.size(), 3u);

    using Places = std::vector<std::size_t>;
    auto other = open(); // as another program would
    ASSERT_TRUE(other->save(person(2, "b"), Existing::refreshed));
    auto change = heard.take(patience);
    EXPECT_EQ(change->objects[1].name, "b");
    EXPECT_EQ(std::tuple(change->deleted, change->inserted, change->modified),
              std::tuple(Places{}, Places{}, Places{1}));

    ASSERT_TRUE(other->save(Note{}, Existing::replaced));                   // another class
    ASSERT_TRUE(other->save(person(2, "b"), Existing::replaced)); // as it was
    ASSERT_TRUE(other->transaction([&]() -> Result<> {
        EXPECT_TRUE(other->remove<Person>(person(3, "").id));
        EXPECT_TRUE(other->remove<Person>(person(1, "").id));
        EXPECT_TRUE(other->save(person(2, "c"), Existing::replaced));
        return other->save(person(4, "d"), Existing::replaced);
    }));
    change = heard.take(patience);
    EXPECT_EQ(std::tuple(change->deleted, change->inserted, change->modified),
              std::tuple(Places{0, 2}, Places{1}, Places{0}));

    observer.reset();
    ASSERT_TRUE(store->removeAll<Person>());
    queue.sync([] {});
    EXPECT_EQ(heard.size(), 0u);
}
