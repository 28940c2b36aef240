#include "peer/Faults.h"

#include "coding/Json.h"

namespace peer {

platform::Result<> FaultBox::change(std::string_view text) {
    auto changes = coding::parse(text);
    if (!changes) return platform::fail(changes.error());
    const coding::Json usual = coding::encode(Faults{});
    std::lock_guard guard(mutex_);
    coding::Json merged = coding::encode(faults_);
    for (const auto& [name, value] : changes->items()) {
        bool known = false;
        Faults::codingFields([&](std::string_view key, auto) { known = known || key == name; });
        if (!known) return platform::fail("no fault is called \"" + name + "\"");
        merged[name] = value.is_null() && usual.contains(name) ? usual[name] : value;
    }
    auto faults = coding::decode<Faults>(merged);
    if (!faults) return platform::fail(faults.error());
    faults_ = std::move(*faults);
    return {};
}

} // namespace peer
