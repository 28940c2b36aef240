#pragma once
// The object database: what the product remembers as records (platform/store/StoredClass.h). Objects come out as plain
// values, with all that they link to, and belong to whoever asked for them.
//
//     auto store = ObjectStore::open({.file = file, .schemaVersion = 1, .classes = {&objectClass<Country>()}});
//     (*store)->save(Country{"DE", "Germany"}, Existing::replaced);
//     auto countries = (*store)->all(&Country::name);    // sorted by name
//
// Columns hold texts, numbers, truth values, dates and identifiers as such; lists, maps and embedded records are packed
// into one. A file gets the columns of new properties when it is opened with a higher `schemaVersion` than before, and
// only then. In its older objects they read as in a new one, and so does null.

#include "platform/Queue.h"
#include "platform/store/Database.h"
#include "platform/store/PropertyCoding.h"
#include "platform/store/Sealer.h"
#include "platform/store/SharedNotifications.h"
#include "platform/store/StoredClass.h"

#include <set>

namespace platform::store {

/// What saving does to a stored object with the same primary key.
enum class Existing {
    kept, // stays as it is
    refreshed, // takes over all properties but those that the program itself looks after
    replaced, // takes over all
};

/// A class as the database sees it. `objectClass<T>()` is that of a record.
struct ObjectClass {
    ObjectClass(std::string_view name, std::string_view key, bool keyMayBeAbsent,
                std::vector<std::string_view> properties, const std::vector<std::string_view>& kept,
                std::vector<std::string_view> keptThroughLinks);

    std::string_view name;
    std::vector<std::string_view> properties;
    std::string uniqueKey; // as an SQL expression
    std::string selectAll, selectOne, count, save[3], saveThroughLink, removeOne, removeAll;
};
template <class T>
const ObjectClass& objectClass();

/// A file that is being brought up to date. All its classes have today's properties already.
class Migration {
public:
    /// The schema version that wrote the file.
    std::uint64_t oldVersion() const { return oldVersion_; }
    Result<> removeAll(std::string_view className);
    /// Of every object.
    Result<> set(std::string_view className, std::string_view property, const Value& value);

private:
    friend class ObjectStore;
    Migration(Database& database, std::uint64_t oldVersion) : database_(database), oldVersion_(oldVersion) {}
    Database& database_;
    std::uint64_t oldVersion_;
};

/// All objects of a class after a change, in the order in which they were stored. The places count in the objects of
/// the report before where an object was deleted, and in these otherwise.
template <class T>
struct ObjectChange {
    std::vector<T> objects;
    std::vector<std::size_t> deleted, inserted, modified;
};

/// The file was written by a later version of the program.
inline const Error ErrNewerSchema{"a newer version of the program has written it"};

/// Safe from any thread, and beside other processes that use the same file.
class ObjectStore : public std::enable_shared_from_this<ObjectStore> {
public:
    struct Configuration {
        std::filesystem::path file;
        SecretBytes key; // of 64 bytes, for an encrypted file
        SecretBytes propertyKey; // of 32 bytes, for sealed properties
        std::uint64_t schemaVersion = 1;
        std::vector<const ObjectClass*> classes;
        /// Changes the content of a file with an older schema version. Runs whole or not at all.
        std::function<Result<>(Migration&)> migrate;
    };

    /// Makes a missing file. A failure leaves the file as it was.
    static Result<std::shared_ptr<ObjectStore>> open(const Configuration&);

    /// Stores an object and the new ones that it links to. Where one of these is stored already, it is refreshed but
    /// for what only its own saving may change. Links that came out of this database stay links: nothing is stored for
    /// them. What came out of another one is added where it is missing. All is on the disk when this returns, which
    /// takes its time: many objects go into one `transaction`.
    template <class T>
    Result<> save(const T& object, Existing existing);

    /// In the order in which they were stored, or sorted by a property.
    template <class T>
    Result<std::vector<T>> all();
    template <class T, class F>
    Result<std::vector<T>> all(F T::* sortedBy);

    template <class T>
    using Key = std::remove_cvref_t<decltype(T::storedKeyOf(std::declval<const T&>()))>;
    template <class T>
    Result<std::optional<T>> find(const Key<T>& key);

    /// Links to a removed object lead to none.
    template <class T>
    Result<> remove(const Key<T>& key);
    template <class T>
    Result<> removeAll();

    /// Does all that `body` does in one step, or nothing when it returns an error.
    Result<> transaction(const std::function<Result<>()>& body);

    /// Reports all objects of a class now and after each change of one, whoever made it; on `queue`, until the returned
    /// handle is released: then only a call that has begun on another thread goes on. A change within a linked object
    /// is that object's own. Null when the system refuses.
    template <class T>
    [[nodiscard]] std::shared_ptr<void> observe(Queue& queue, std::function<void(const Result<ObjectChange<T>>&)>);

private:
    /// What a result has brought up.
    struct Reading {
        ObjectStore& store;
        int depth = 0; // of links on the way
        /// What links have led to, by class, key and depth; null for what is gone.
        std::map<std::tuple<std::string_view, std::string, int>, std::shared_ptr<const void>> found{};
        std::optional<Error> error{};
    };
    template <class T>
    struct Observation;

    ObjectStore() = default;
    Result<> bringUpToDate(const Configuration&);
    Result<> bringUpToDate(const ObjectClass&);

    template <class T>
    Result<> put(const T& object, const std::string& sql, std::set<const void*>& stored);
    template <class F>
    Result<> putLinked(const F& field, std::set<const void*>& stored);
    template <class T>
    Result<std::vector<T>> load(const std::string& sql, std::vector<std::int64_t>* rows = nullptr);
    template <class T>
    static void readObject(const Row&, T& object, Reading&);
    template <class T>
    static void follow(const std::string& key, Link<T>&, Reading&);

    template <class F>
    static void bind(Database::Statement&, int place, const F& value);
    template <class F>
    static void read(const Row&, int column, F& value, Reading&);
    template <class F>
    static Property pack(const F& value);
    template <class F>
    static void unpack(const Property&, F& value, Reading&);

    /// For the property of one object; empty without a key.
    Bytes seal(std::string_view text, const std::string& owner);
    std::string unseal(const Bytes& sealed, const std::string& owner, Reading&);

    std::shared_ptr<Database> database_;
    std::unique_ptr<Sealer> sealer_;
    FileIdentity file_;
    std::string changeName_; // under which all processes hear that the file has changed
    int openTransactions_ = 0;
};

} // namespace platform::store

#include "platform/store/ObjectStoreTemplates.h"
