#pragma once
// Small values by key, in a file for each suite: the settings that a program keeps, and those that the programs of
// a group share.

#include "platform/Property.h"
#include "platform/store/Database.h"

#include <functional>

namespace platform::store {

/// Thread-safe; nothing is cached, so that every process sees what another has stored. A stored value survives the
/// end of the process at any moment.
class Preferences {
public:
    /// The running program's own.
    static std::shared_ptr<Preferences> standard();
    /// Those of a group of programs; null when the system refuses its folder.
    static std::shared_ptr<Preferences> suite(const std::string& name);
    /// The same object for the same file, within a process.
    static Result<std::shared_ptr<Preferences>> open(const std::filesystem::path& file);

    std::optional<Property> get(const std::string& key) const;
    /// Nothing removes the key. An error means that the old value stands.
    Result<> set(const std::string& key, const std::optional<Property>& value) { return set({{key, value}}); }
    using Values = std::vector<std::pair<std::string, std::optional<Property>>>;
    /// All of them, or none.
    Result<> set(const Values& values);
    Result<> remove(const std::string& key) { return set(key, std::nullopt); }

    /// Calls `changed` with the new value after every `set` of the key in this process, on the thread that set it;
    /// until the returned handle is released.
    [[nodiscard]] std::shared_ptr<void> observe(const std::string& key,
                                                std::function<void(const std::optional<Property>&)> changed);

private:
    struct Observers;
    explicit Preferences(std::shared_ptr<Database> database);

    std::shared_ptr<Database> database_;
    std::shared_ptr<Observers> observers_;
};

} // namespace platform::store
