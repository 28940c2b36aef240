#pragma once
// One typed preference. Nothing is cached: every read goes to the store, so that it sees what another process wrote.
//
//     Setting<bool> isKillSwitchOn{*this, "vpn_isKillSwitchOn"};      // a row of a SettingsNamespace; false by default
//     Setting<std::optional<platform::Date>> end{store, "pauseEnd"};  // by itself

#include "KRModels/Settings/SettingsNamespace.h"
#include "KRModels/Settings/StoredForm.h"

#include <functional>
#include <mutex>

namespace kestovane {

/// Writes what is given, or removes the key. What can't be written leaves the old value, and a line in the log.
void writeSettings(const UserDefaults&, const platform::store::Preferences::Values& values);
/// That line.
void logLostSetting(const platform::Error&);

/// Calls `look` from the main queue, now and after each change of the key that this process makes, until the returned
/// handle is released. That may happen on another thread while `look` reads: `isHeard` tells.
[[nodiscard]] std::shared_ptr<void> followSetting(const UserDefaults&, const std::string& key,
                                                  std::function<void(const std::function<bool()>& isHeard)> look);

/// An optional T reads as absent when nothing usable is stored, and removes the key when set to absent. Any other T
/// reads as the default then. Without a store everything reads as the default, and nothing is written. Thread-safe;
/// changing a value in place is two steps. `Form` says how the value stands in the store.
template <class T, template <class> class Form = StoredForm>
class Setting {
public:
    Setting(UserDefaults userDefaults, std::string key, T defaultValue = {})
        : userDefaults_(std::move(userDefaults)), key_(std::move(key)), default_(std::move(defaultValue)) {}

    template <class Key>
    Setting(SettingsNamespace& owner, Key key, T defaultValue = {})
        : Setting(owner.userDefaults, owner.add(key), std::move(defaultValue)) {
        if (!coding::isOptional<T>) onRemoval_ = owner.onRemoval;
    }
    /// With a default that is found anew at each read.
    template <class Key>
    Setting(SettingsNamespace& owner, Key key, T (*defaultNow)()) : Setting(owner, key) {
        defaultNow_ = defaultNow;
    }

    const std::string& key() const { return key_; }
    const UserDefaults& userDefaults() const { return userDefaults_; }
    T defaultValue() const { return defaultNow_ ? defaultNow_() : default_; }

    T get() const {
        auto value = stored();
        return value ? std::move(*value) : defaultValue();
    }
    /// Nothing when nothing usable is stored.
    std::optional<T> stored() const {
        const auto stored = userDefaults_ ? userDefaults_->get(key_) : std::nullopt;
        if (!stored) return std::nullopt;
        if constexpr (coding::isOptional<T>) {
            auto value = Form<typename T::value_type>::load(*stored);
            return value ? std::optional<T>(std::move(value)) : std::nullopt;
        } else {
            return Form<T>::load(*stored);
        }
    }

    /// A value that can't be written leaves the old one, and a line in the log.
    void set(const T& value) const {
        if constexpr (coding::isOptional<T>) {
            if (!value) return writeSettings(userDefaults_, {{key_, std::nullopt}});
            write(Form<typename T::value_type>::save(*value));
        } else {
            write(Form<T>::save(value));
        }
    }

    template <class F>
    void modify(const F& change) const {
        T value = get();
        change(value);
        set(value);
    }

    /// Calls `handler` from the main queue: with the value as it is, and after each change that this process makes with
    /// the value of then; until the returned handle is released. In `vpn` and `ui`, the removal of a key isn't told
    /// unless the value can be absent: after a full clean, read it anew.
    [[nodiscard]] std::shared_ptr<void> observe(std::function<void(const T&)> handler) const {
        return followSetting(
            userDefaults_, key_,
            [setting = *this, handler = std::move(handler), isFirst = true](const auto& isHeard) mutable {
                const auto value = setting.stored();
                const bool isTold = value || isFirst || setting.onRemoval_ == OnRemoval::returnsToDefault;
                isFirst = false;
                if (isTold && isHeard()) handler(value ? *value : setting.defaultValue());
            });
    }

private:
    void write(const std::optional<platform::Property>& stored) const {
        if (!stored) return logLostSetting(platform::Error("\"" + key_ + "\" can't be stored"));
        writeSettings(userDefaults_, {{key_, stored}});
    }

    UserDefaults userDefaults_;
    std::string key_;
    T default_;
    T (*defaultNow_)() = nullptr;
    OnRemoval onRemoval_ = OnRemoval::returnsToDefault;
};

/// A setting's latest value, for whoever shows it: `changed` hears on the main queue of real changes only, and not of
/// the first value.
template <class T>
class ObservedSetting {
public:
    /// Of whatever has `get` and `observe`, as a `Setting` does.
    template <class Observable>
    ObservedSetting(const Observable& setting, std::function<void(const T&)> changed)
        : value_(std::make_shared<Value>(setting.get())),
          observation_(setting.observe([value = value_, changed = std::move(changed)](const T& next) {
              {
                  std::lock_guard guard(value->mutex);
                  if (value->value == next) return;
                  value->value = next;
              }
              changed(next);
          })) {}

    T value() const {
        std::lock_guard guard(value_->mutex);
        return value_->value;
    }

private:
    struct Value {
        explicit Value(T initial) : value(std::move(initial)) {}
        std::mutex mutex;
        T value;
    };
    std::shared_ptr<Value> value_;
    std::shared_ptr<void> observation_;
};

} // namespace kestovane
