#pragma once
// One typed preference. Nothing is cached: every read goes to the store, so that it sees what another process wrote.
//
//     Setting<bool> isKillSwitchOn{store, "vpn_isKillSwitchOn"};                         // false by default
//     Setting<std::optional<platform::Date>> pauseVpnEndDate{store, "vpn_pauseVpnEndDate"};

#include "KRModels/Settings/StoredForm.h"
#include "platform/Queue.h"
#include "platform/store/Preferences.h"

namespace kestovane {

using UserDefaults = std::shared_ptr<platform::store::Preferences>;

/// An optional T reads as absent when nothing usable is stored, and removes the key when set to absent. Any other T
/// reads as the default then. Without a store everything reads as the default, and nothing is written. Thread-safe;
/// changing a value in place is two steps. `Form` says how the value stands in the store.
template <class T, template <class> class Form = StoredForm>
class Setting {
public:
    Setting(UserDefaults defaults, std::string key, T defaultValue = {})
        : defaults_(std::move(defaults)), key_(std::move(key)), default_(std::move(defaultValue)) {}

    const std::string& key() const { return key_; }

    T get() const {
        auto stored = defaults_ ? defaults_->get(key_) : std::nullopt;
        return stored ? read(*stored) : default_;
    }

    void set(const T& value) const {
        if (!defaults_) return;
        if constexpr (coding::isOptional<T>) {
            if (!value) {
                defaults_->remove(key_);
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
    /// stores, on the thread that stores it; until the returned handle is released.
    [[nodiscard]] std::shared_ptr<void> observe(std::function<void(const T&)> handler) const {
        auto observation = std::make_shared<std::shared_ptr<void>>();
        platform::Queue::main().async([setting = *this, handler, weak = std::weak_ptr(observation)] {
            auto observation = weak.lock();
            if (!observation) return;
            handler(setting.get());
            if (setting.defaults_)
                *observation = setting.defaults_->observe(setting.key_, [setting, handler](const auto& stored) {
                    handler(stored ? setting.read(*stored) : setting.default_);
                });
        });
        return observation;
    }

private:
    T read(const platform::Property& stored) const {
        if constexpr (coding::isOptional<T>) {
            auto value = Form<typename T::value_type>::load(stored);
            return value ? T(std::move(value)) : default_;
        } else {
            return Form<T>::load(stored).value_or(default_);
        }
    }
    void write(const std::optional<platform::Property>& stored) const {
        if (stored) defaults_->set(key_, stored);
    }

    UserDefaults defaults_;
    std::string key_;
    T default_;
};

/// A setting's latest value, for whoever shows it: `changed` hears only of real changes, and not of the first value.
template <class T>
class ObservedSetting {
public:
    ObservedSetting(const Setting<T>& setting, std::function<void(const T&)> changed)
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
