/*
 * Changes a record by way of JSON: the current value is encoded, the named fields are replaced,
 * and the whole is decoded again. The value is stored last and under one lock, so a failed change
 * leaves it untouched and no concurrent one is lost.
 */
#include "peer/Adjustable.h"

#include "coding/Json.h"
#include "peer/ControlPlane.h"

namespace peer {

template <class T>
platform::Result<> Adjustable<T>::change(std::string_view json) {
    auto changes = coding::parse(json);
    if (!changes) return platform::fail(changes.error());
    const coding::Json usual = coding::encode(T{});
    std::lock_guard guard(mutex_);
    coding::Json merged = coding::encode(value_);
    for (const auto& [name, given] : changes->items()) {
        bool known = false;
        T::codingFields([&](std::string_view key, auto) { known = known || key == name; });
        if (!known) return platform::fail("nothing is called \"" + name + "\"");
        // With {"status": null} the status comes from an encoded T{}; if that leaves the field
        // out, the null itself goes to the decoder.
        merged[name] = given.is_null() && usual.contains(name) ? usual[name] : given;
    }
    auto value = coding::decode<T>(merged);
    if (!value) return platform::fail(value.error());
    value_ = std::move(*value);
    return {};
}

template class Adjustable<Faults>;
template class Adjustable<SessionSettings>;
template class Adjustable<SelfHealingSettings>;

} // namespace peer
