#pragma once
// One typed preference. Nothing is cached: every read goes to the store, so that it sees what another process wrote.
//
//     Setting<bool> isKillSwitchOn{*this, "vpn_isKillSwitchOn"};      // a row of a SettingsNamespace; false by default
//     Setting<std::optional<platform::Date>> end{store, "pauseEnd"};  // by itself

#include "KRModels/Settings/SettingsNamespace.h"
#include "KRModels/Settings/StoredForm.h"
#include "platform/Queue.h"

namespace kestovane {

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
        onRemoval_ = owner.onRemoval;
    }
    /// With a default that is found anew at each read.
    template <class Key>
    Setting(SettingsNamespace& owner, Key key, T (*defaultNow)()) : Setting(owner, key) {
        defaultNow_ = defaultNow;
    }

    const std::string& key() const { return key_; }
    const UserDefaults& userDefaults() const { return userDefaults_; }
    T defaultValue() const { return defaultNow_ ? defaultNow_() : default_; }

    T get() const { return valueOf(userDefaults_ ? userDefaults_->get(key_) : std::nullopt); }

    /// A value that can't be written leaves the old one, and a line in the log.
    void set(const T& value) const {
        if (!userDefaults_) return;
        if constexpr (coding::isOptional<T>) {
            if (!value) {
                userDefaults_->remove(key_);
                return;
            }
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

    /// Calls `handler` with the value as it is, from the main queue, and then with each new one that this process
    /// stores, on the thread that stores it; until the returned handle is released. No call overlaps another, and the
    /// last one has the latest value. A removed key counts as its default.
    [[nodiscard]] std::shared_ptr<void> observe(std::function<void(const T&)> handler) const {
        return follow(
            [setting = *this, handler = std::move(handler)](const auto& stored) { handler(setting.valueOf(stored)); });
    }

private:
    template <class>
    friend class ObservedSetting;
    using Stored = std::optional<platform::Property>;

    /// The usable value; nothing when there is none.
    static std::optional<T> read(const Stored& stored) {
        if (!stored) return std::nullopt;
        if constexpr (coding::isOptional<T>) {
            auto value = Form<typename T::value_type>::load(*stored);
            return value ? std::optional<T>(std::move(value)) : std::nullopt;
        } else {
            return Form<T>::load(*stored);
        }
    }
    T valueOf(const Stored& stored) const {
        auto value = read(stored);
        return value ? std::move(*value) : defaultValue();
    }
    void write(const Stored& stored) const {
        if (stored) userDefaults_->set(key_, stored);
    }

    std::shared_ptr<void> follow(std::function<void(const Stored&)> handler) const {
        struct Observation {
            std::recursive_mutex mutex; // a handler may store a value itself
            std::function<void(const Stored&)> handler;
            std::shared_ptr<void> changes;
        };
        auto observation = std::make_shared<Observation>();
        observation->handler = std::move(handler);
        platform::Queue::main().async([store = userDefaults_, key = key_, weak = std::weak_ptr(observation)] {
            auto observation = weak.lock();
            if (!observation) return;
            // What is stored from here on waits until the value of now has been told.
            std::lock_guard guard(observation->mutex);
            if (store)
                observation->changes = store->observe(key, [weak](const Stored& stored) {
                    auto observation = weak.lock();
                    if (!observation) return;
                    std::lock_guard guard(observation->mutex);
                    observation->handler(stored);
                });
            observation->handler(store ? store->get(key) : std::nullopt);
        });
        return observation;
    }

    UserDefaults userDefaults_;
    std::string key_;
    T default_;
    T (*defaultNow_)() = nullptr;
    OnRemoval onRemoval_ = OnRemoval::returnsToDefault;
};

/// A setting's latest value, for whoever shows it: `changed` hears only of real changes, and not of the first value.
template <class T>
class ObservedSetting {
public:
    template <template <class> class Form>
    ObservedSetting(const Setting<T, Form>& setting, std::function<void(const T&)> changed)
        : value_(std::make_shared<Value>(setting.get())),
          observation_(setting.follow([value = value_, setting, changed = std::move(changed)](const auto& stored) {
              std::optional<T> next = setting.read(stored);
              if (!next && !coding::isOptional<T> && setting.onRemoval_ == OnRemoval::keepsLastValue) return;
              if (!next) next = setting.defaultValue();
              {
                  std::lock_guard guard(value->mutex);
                  if (value->value == *next) return;
                  value->value = *next;
              }
              changed(*next);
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
