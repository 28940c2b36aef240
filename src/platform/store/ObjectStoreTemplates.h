/*
 * Translates between records and rows, choosing by the type of each field at compile time. The
 * field list of a record, `codingFields`, drives both directions: `put` binds the fields in its
 * order and `readObject` reads the columns in the same order, while `pack` and `unpack` do this
 * for what shares one column. A link is stored as the key of its object; `putLinked` saves the
 * object itself, and `follow` fetches it when the link is read. An observation loads a class anew
 * after a notification and compares the result with what it loaded before. Whoever changes one
 * direction has to change the other alike.
 */
#pragma once
// How the object database goes through a record's field list. Part of ObjectStore.h.

#include "platform/store/ObjectStore.h"

#include <algorithm>

namespace platform::store {

namespace fields {

// True if T is made from the given template: `is<std::optional<int>, std::optional>` holds. A
// const type doesn't match, so callers pass the bare one.
template <class T, template <class...> class Template>
inline constexpr bool is = false;
template <class... Arguments, template <class...> class Template>
inline constexpr bool is<Template<Arguments...>, Template> = true;

template <class T>
concept Record = requires { T::codingFields([](std::string_view, auto) {}); };

/// Calls `each` with the name of every field of a record and the field itself.
template <class T, class F>
void visit(T& record, const F& each) {
    // The record may be const, in which case `record.*member` hands out const fields; the static
    // function is looked up on the bare type.
    std::remove_const_t<T>::codingFields([&](std::string_view name, auto member) { each(name, record.*member); });
}

// Asked at compile time before `isSealed`, which would not compile for a class without
// `storedSealed`.
template <class T, class Field>
concept MayBeSealed = std::is_same_v<Field, std::string> && requires { T::storedSealed; };
template <class T>
bool isSealed(std::string_view property) {
    return std::ranges::find(T::storedSealed, property) != std::end(T::storedSealed);
}

/// What a sealed property belongs to; it can't be read anywhere else.
template <class T>
std::string owner(const T& object, std::string_view property) {
    // The property note of the country DE belongs to Country.note.DE. Sealing and unsealing must
    // arrive at the same text, so renaming the class or the property makes older sealed values
    // unreadable.
    return std::string(T::storedClass) + "." + std::string(property) + "." + keyText(T::storedKeyOf(object));
}

} // namespace fields

template <class T>
const ObjectClass& objectClass() {
    // Made on first use, by one thread even if several ask at once. The description keeps names as
    // views, so the record has to supply texts that last as long as the program.
    static const ObjectClass& found = *[] { // never destroyed: observers look on while the process ends
        std::vector<std::string_view> properties, kept, keptThroughLinks;
        T::codingFields([&](std::string_view name, auto) { properties.push_back(name); });
        if constexpr (requires { T::storedKept; }) kept.assign(std::begin(T::storedKept), std::end(T::storedKept));
        if constexpr (requires { T::storedKeptThroughLinks; })
            keptThroughLinks.assign(std::begin(T::storedKeptThroughLinks), std::end(T::storedKeptThroughLinks));
        return new ObjectClass(T::storedClass, T::storedKey, fields::is<ObjectStore::Key<T>, std::optional>,
                               std::move(properties), kept, std::move(keptThroughLinks));
    }();
    return found;
}

// MARK: columns

template <class F>
void ObjectStore::bind(Database::Statement& statement, int place, const F& value) {
    if constexpr (fields::is<F, std::optional>) {
        value ? bind(statement, place, *value) : statement.bind(place, nullptr);
    } else if constexpr (std::is_same_v<F, std::string>) {
        statement.bind(place, std::string_view(value));
    } else if constexpr (std::is_integral_v<F>) {
        // An unsigned value beyond the signed range wraps around and is cast back on reading: the
        // largest 64-bit one is stored as -1. It comes back intact, but sorts before 0.
        statement.bind(place, static_cast<std::int64_t>(value));
    } else if constexpr (std::is_same_v<F, double>) {
        statement.bind(place, value);
    } else if constexpr (std::is_same_v<F, Date>) {
        statement.bind(place, value.secondsSince1970);
    } else if constexpr (std::is_same_v<F, Uuid>) {
        statement.bind(place, value.text());
    } else if constexpr (fields::is<F, Link>) {
        auto key = value.key();
        key ? statement.bind(place, std::move(*key)) : statement.bind(place, nullptr);
    } else {
        // An empty list or map is stored as null, which `read` skips. An optional that holds an
        // empty list therefore comes back as absent.
        if constexpr (requires { value.empty(); }) {
            if (value.empty()) return statement.bind(place, nullptr);
        }
        statement.bind(place, encodeProperty(pack(value)));
    }
}

template <class F>
void ObjectStore::read(const Row& row, int column, F& value, Reading& reading) {
    // Has to come before the optional is filled, or an absent value would turn into one that is
    // present.
    if (row.isNull(column)) return;
    if constexpr (fields::is<F, std::optional>) {
        read(row, column, value.emplace(), reading);
    } else if constexpr (std::is_same_v<F, std::string>) {
        value = row.text(column);
    } else if constexpr (std::is_integral_v<F>) {
        value = static_cast<F>(row.integer(column));
    } else if constexpr (std::is_same_v<F, double>) {
        value = row.real(column);
    } else if constexpr (std::is_same_v<F, Date>) {
        value.secondsSince1970 = row.real(column);
    } else if constexpr (std::is_same_v<F, Uuid> || fields::is<F, Link>) {
        unpack(row.text(column), value, reading);
    } else if (auto property = decodeProperty(row.bytes(column))) {
        unpack(*property, value, reading);
    } else {
        // Reading goes on after an error; `load` and `find` look at it once the object is through
        // and then discard the result.
        reading.error = Error("a stored list or map is damaged");
    }
}

template <class F>
Property ObjectStore::pack(const F& value) {
    if constexpr (std::is_same_v<F, Uuid>) {
        return value.text();
    } else if constexpr (fields::is<F, Link>) {
        return value.key().value_or("");
    } else if constexpr (fields::is<F, std::vector>) {
        PropertyList list;
        for (const auto& element : value) list.push_back(pack(element));
        return list;
    } else if constexpr (fields::is<F, std::map>) {
        PropertyMap map;
        for (const auto& [key, element] : value) map.emplace(key, pack(element));
        return map;
    } else if constexpr (fields::Record<F>) {
        PropertyMap map;
        fields::visit(value, [&]<class Field>(std::string_view name, const Field& field) {
            // An absent value leaves no entry in the map. `unpack` finds none under that name, and
            // the field stays as in a new record.
            if constexpr (fields::is<Field, std::optional>) {
                if (field) map.emplace(name, pack(*field));
            } else if constexpr (fields::is<Field, Link>) {
                if (field.key()) map.emplace(name, pack(field));
            } else {
                map.emplace(name, pack(field));
            }
        });
        return map;
    } else {
        return value;
    }
}

template <class F>
void ObjectStore::unpack(const Property& property, F& value, Reading& reading) {
    if constexpr (fields::is<F, std::optional>) {
        unpack(property, value.emplace(), reading);
    } else if constexpr (std::is_same_v<F, Uuid>) {
        // Text that doesn't parse gives an empty identifier, not an error.
        if (auto* text = property.as<std::string>()) value = Uuid::parse(*text).value_or(Uuid{});
    } else if constexpr (fields::is<F, Link>) {
        if (auto* key = property.as<std::string>()) follow(*key, value, reading);
    } else if constexpr (fields::is<F, std::vector>) {
        if (auto* list = property.as<PropertyList>())
            for (const Property& element : *list) unpack(element, value.emplace_back(), reading);
        // Objects that are gone are no longer in the list.
        if constexpr (fields::is<typename F::value_type, Link>)
            std::erase_if(value, [](const auto& link) { return !link.key(); });
    } else if constexpr (fields::is<F, std::map>) {
        if (auto* map = property.as<PropertyMap>())
            for (const auto& [key, element] : *map) unpack(element, value[key], reading);
    } else if constexpr (fields::Record<F>) {
        // Fields are looked up by name, not by place. Embedded records can thus gain, lose or
        // reorder fields without a new schema version: unknown entries are ignored, and missing
        // ones leave the field as it was made.
        if (auto* map = property.as<PropertyMap>())
            fields::visit(value, [&](std::string_view name, auto& field) {
                if (auto found = map->find(std::string(name)); found != map->end())
                    unpack(found->second, field, reading);
            });
    } else if constexpr (std::is_arithmetic_v<F> && !std::is_same_v<F, bool>) {
        value = property.number<F>().value_or(value);
    } else if (auto* same = property.as<F>()) {
        value = *same;
    }
}

// MARK: objects

template <class T>
void ObjectStore::readObject(const Row& row, T& object, Reading& reading) {
    int column = 0;
    fields::visit(object, [&]<class F>(std::string_view name, F& field) {
        // Counted before the sealed case returns, or the fields behind a sealed one would read the
        // wrong column.
        const int place = column++;
        if constexpr (fields::MayBeSealed<T, F>) {
            // The owner contains the key of the object, which is being filled field by field. The
            // key must therefore precede the sealed properties in `codingFields`.
            if (fields::isSealed<T>(name) && !row.isNull(place)) {
                field = reading.store.unseal(row.bytes(place), fields::owner(object, name), reading);
                return;
            }
        }
        read(row, place, field, reading);
    });
}

template <class T>
void ObjectStore::follow(const std::string& key, Link<T>& link, Reading& reading) {
    // With A and B linking to each other, reading A follows B at depth 0, A at depth 1 and so on
    // up to depth 7. The link met at depth 8 gets its key, but no object.
    constexpr int farthest = 8; // so that a circle ends
    if (reading.depth < farthest) {
        // However many ways lead to an object, it is read once for each distance.
        auto [known, isNew] = reading.found.try_emplace({T::storedClass, key, reading.depth});
        // The entry is null while the object is being read. Links within it are looked up one
        // depth further, so they can't run into the unfinished entry, and adding theirs leaves
        // `known` valid, as a map's iterators are.
        if (isNew) {
            auto statement = reading.store.database_->prepare(objectClass<T>().selectOne);
            if (statement) statement->bind(1, std::string_view(key));
            auto found = statement ? statement->next() : fail(statement.error());
            if (!found) reading.error = found.error();
            if (found && *found) {
                auto object = std::make_shared<T>();
                ++reading.depth;
                readObject(statement->row(), *object, reading);
                --reading.depth;
                known->second = std::move(object);
            }
        }
        // The link stays without a key as well, by which `unpack` recognises it and takes it out
        // of a list. After a failed query the entry is null too, but then `reading.error` makes
        // the whole reading fail.
        if (!known->second) return; // it is gone
        link.object_ = std::static_pointer_cast<const T>(known->second);
    }
    // Key and file mark the link as one that came out of this database, and `putLinked` stores
    // nothing for it.
    link.storedKey_ = key;
    link.storedIn_ = reading.store.file_;
}

template <class T>
Result<std::vector<T>> ObjectStore::load(const std::string& sql, std::vector<std::int64_t>* rows) {
    auto statement = database_->prepare(sql);
    if (!statement) return fail(statement.error());
    std::vector<T> objects;
    // Objects are large: a growing list would copy them again and again.
    auto counted = database_->run(objectClass<T>().count, {}, [&](const Row& row) { objects.reserve(row.integer(0)); });
    if (!counted) return fail(counted.error());
    // One for the whole result: if a thousand cities link to the same country, it is fetched once
    // and they share it.
    Reading reading{*this};
    for (;;) {
        auto more = statement->next();
        if (!more) return fail(more.error());
        if (!*more) return objects;
        readObject(statement->row(), objects.emplace_back(), reading);
        if (reading.error) return fail(*reading.error);
        // With two properties in columns 0 and 1, the row number is in column 2. It is added after
        // the error check, so that `rows` and `objects` match place by place.
        if (rows) rows->push_back(statement->row().integer(static_cast<int>(objectClass<T>().properties.size())));
    }
}

template <class T>
Result<std::vector<T>> ObjectStore::all() {
    // Replacing or refreshing an object updates its row, so it keeps its place in this order.
    return load<T>(objectClass<T>().selectAll + " ORDER BY rowid");
}

template <class T, class F>
Result<std::vector<T>> ObjectStore::all(F T::* sortedBy) {
    // Only members of the same type can be compared, hence the check at compile time. The member
    // has to be in `codingFields`, or no name is found. SQLite compares texts by bytes, which puts
    // Z before a, and places null first; sealed and packed properties sort by their stored bytes.
    std::string_view property;
    T::codingFields([&]<class Field>(std::string_view name, Field T::* member) {
        if constexpr (std::is_same_v<Field, F>)
            if (member == sortedBy) property = name;
    });
    return load<T>(objectClass<T>().selectAll + " ORDER BY \"" + std::string(property) + "\", rowid");
}

template <class T>
Result<std::optional<T>> ObjectStore::find(const Key<T>& key) {
    auto statement = database_->prepare(objectClass<T>().selectOne);
    if (!statement) return fail(statement.error());
    // An absent key is bound as null, which the condition turns into 0, just as the index does for
    // the object stored without one.
    bind(*statement, 1, key);
    auto found = statement->next();
    if (!found) return fail(found.error());
    if (!*found) return std::optional<T>();
    Reading reading{*this};
    std::optional<T> object(std::in_place);
    readObject(statement->row(), *object, reading);
    if (reading.error) return fail(*reading.error);
    return object;
}

template <class T>
Result<> ObjectStore::save(const T& object, Existing existing) {
    return transaction([&] {
        // Holds the linked objects by address for this one save, so that an object linked to twice
        // is stored once and a circle of new objects ends.
        std::set<const void*> stored;
        return put(object, objectClass<T>().save[static_cast<int>(existing)], stored);
    });
}

template <class T>
Result<> ObjectStore::put(const T& object, const std::string& sql, std::set<const void*>& stored) {
    {
        // The block ends the statement before the links are followed; otherwise a long chain of
        // objects would keep one open for each.
        auto statement = database_->prepare(sql);
        if (!statement) return fail(statement.error());
        int place = 0;
        fields::visit(object, [&]<class F>(std::string_view name, const F& field) {
            // Parameters count from 1, whereas the columns in `readObject` count from 0.
            ++place;
            if constexpr (fields::MayBeSealed<T, F>) {
                // Leaves the lambda, not `put`: the next field follows.
                if (fields::isSealed<T>(name)) return statement->bind(place, seal(field, fields::owner(object, name)));
            }
            bind(*statement, place, field);
        });
        if (auto done = statement->next(); !done) return fail(done.error());
        // Happens with `Existing::kept` when the key is taken: the insert then does nothing.
        if (statement->changes() == 0) return {}; // it stays as it is, and so does what it links to
    }
    return putLinked(object, stored);
}

template <class F>
Result<> ObjectStore::putLinked(const F& field, std::set<const void*>& stored) {
    Result<> done;
    if constexpr (fields::is<F, Link>) {
        // What came out of this database may have changed here since, or be gone.
        if (!field || (field.storedKey_ && field.storedIn_ == file_) || !stored.insert(&*field).second) return {};
        // An object that came from another file is added only if its key is free. A new one also
        // updates a stored object, except for the properties kept through links.
        const ObjectClass& linked = objectClass<typename F::Object>();
        return put(*field, field.storedKey_ ? linked.save[static_cast<int>(Existing::kept)] : linked.saveThroughLink,
                   stored);
    } else if constexpr (fields::is<F, std::optional>) {
        if (field) return putLinked(*field, stored);
    } else if constexpr (fields::is<F, std::vector>) {
        for (const auto& element : field)
            if (done) done = putLinked(element, stored);
    } else if constexpr (fields::Record<F>) {
        fields::visit(field, [&](std::string_view, const auto& inner) {
            if (done) done = putLinked(inner, stored);
        });
    }
    return done;
}

template <class T>
Result<> ObjectStore::remove(const Key<T>& key) {
    // A single statement, but the transaction also sends the notification. A key that isn't there
    // is no error, and objects that the removed one linked to stay.
    return transaction([&]() -> Result<> {
        auto statement = database_->prepare(objectClass<T>().removeOne);
        if (!statement) return fail(statement.error());
        bind(*statement, 1, key);
        if (auto done = statement->next(); !done) return fail(done.error());
        return {};
    });
}

template <class T>
Result<> ObjectStore::removeAll() {
    return transaction([&]() -> Result<> {
        auto done = database_->run(objectClass<T>().removeAll);
        if (!done) return fail(done.error());
        return {};
    });
}

// MARK: changes

template <class T>
struct ObjectStore::Observation {
    // Keeps the store open for as long as the observation lives.
    std::shared_ptr<ObjectStore> store;
    std::function<void(const Result<ObjectChange<T>>&)> report;
    bool isFirst = true;
    // Together with `objects` the state of the last successful look, place by place; both are
    // replaced at once.
    std::vector<std::int64_t> rows; // of the objects, ascending
    std::vector<T> objects;

    // Guards `queue` and `isLookDue`, which notifications, looks and the release of the handle
    // touch from different threads.
    std::mutex mutex;
    Queue* queue; // null when the observation has ended
    bool isLookDue = false;
    std::shared_ptr<void> heard; // first to go

    /// Has `look` called on the queue.
    static void call(const std::weak_ptr<Observation>& weak) {
        auto observation = weak.lock();
        if (!observation) return;
        std::lock_guard guard(observation->mutex);
        // One look sees all that has changed until then.
        if (!observation->queue || std::exchange(observation->isLookDue, true)) return;
        // Called under the mutex, so the release can't clear `queue` in between; the queue has to
        // outlive the handle. The block holds the observation weakly and thus doesn't prolong its
        // life while waiting, but keeps it alive during the look.
        observation->queue->async([weak] {
            if (auto observation = weak.lock()) observation->look();
        });
    }

    void look() {
        {
            std::lock_guard guard(mutex);
            // Cleared before loading. A change that comes during the load then has another look
            // queued; cleared afterwards, it could be missed.
            isLookDue = false;
        }
        std::vector<std::int64_t> newRows;
        auto found = store->load<T>(objectClass<T>().selectAll + " ORDER BY rowid", &newRows);
        // The earlier state stays, so the next successful look compares with that and misses no
        // change.
        if (!found) return tell(fail(found.error()));
        ObjectChange<T> change{std::move(*found)};
        std::size_t before = 0, now = 0;
        // Walks both ascending lists side by side, taking the smaller row number first. From rows
        // 1, 2, 4 to 1, 4, 5 it finds place 1 deleted (row 2) and place 2 inserted (row 5), and
        // compares the objects of rows 1 and 4. The first look skips this and reports the objects
        // alone.
        while (!isFirst && (before < rows.size() || now < newRows.size())) {
            const bool hasOld = before < rows.size() && (now == newRows.size() || rows[before] <= newRows[now]);
            const bool hasNew = now < newRows.size() && (before == rows.size() || newRows[now] <= rows[before]);
            // SQLite may give the number of a deleted last row to the next object. The same row
            // with another key therefore counts as one object deleted and one inserted, not as
            // modified.
            if (hasOld && hasNew && T::storedKeyOf(objects[before]) == T::storedKeyOf(change.objects[now])) {
                if (objects[before] != change.objects[now]) change.modified.push_back(now);
            } else {
                if (hasOld) change.deleted.push_back(before);
                if (hasNew) change.inserted.push_back(now);
            }
            before += hasOld;
            now += hasNew;
        }
        // The notification is for the whole file, so the change may have been in another class;
        // nothing is reported then.
        const bool isNews = isFirst || !change.deleted.empty() || !change.inserted.empty() || !change.modified.empty();
        isFirst = false;
        // The report sees the result as const, so its objects can be moved out afterwards for the
        // next comparison without copying them.
        Result<ObjectChange<T>> result(std::move(change));
        if (isNews) tell(result);
        rows = std::move(newRows);
        objects = std::move(result->objects);
    }

    /// Unless the observation has ended during the look, which may have taken its time.
    void tell(const Result<ObjectChange<T>>& change) {
        {
            // Released again before the report, which may itself let go of the handle: that locks
            // the same mutex, and held on to, it would block forever.
            std::lock_guard guard(mutex);
            if (!queue) return;
        }
        report(change);
    }
};

template <class T>
std::shared_ptr<void> ObjectStore::observe(Queue& queue, std::function<void(const Result<ObjectChange<T>>&)> report) {
    auto observation = std::make_shared<Observation<T>>(shared_from_this(), std::move(report));
    observation->queue = &queue;
    auto call = [weak = std::weak_ptr(observation)] { Observation<T>::call(weak); };
    // Listening starts before the first look is queued. The other way round, a change between the
    // two would go unnoticed until the next one.
    observation->heard = observeShared(changeName_, call);
    if (!observation->heard) return nullptr;
    call();
    // The deleter deletes nothing itself: it owns a reference to the observation and clears
    // `queue`, after which `call` queues no look and `tell` passes nothing on, even if a look is
    // still loading.
    return {observation.get(), [observation](void*) {
                std::lock_guard guard(observation->mutex);
                observation->queue = nullptr;
            }};
}

} // namespace platform::store
