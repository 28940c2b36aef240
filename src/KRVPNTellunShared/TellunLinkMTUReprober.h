#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace kestovane {

/// Measures the link MTU again after a reconnect. A changed value counts once two measurements in a row agree.
/// Must be owned by a shared pointer: what waits in the schedule holds it weakly.
class TellunLinkMTUReprober : public std::enable_shared_from_this<TellunLinkMTUReprober> {
public:
    struct Outcome {
        enum Kind { matchesCurrent, candidate, confirmed, failed };
        Kind kind;
        std::int32_t mtu = 0; // 0 when failed
        friend bool operator==(const Outcome&, const Outcome&) = default;
    };

    /// `probe` measures towards a server; `schedule` runs closures later, one at a time and in order.
    TellunLinkMTUReprober(std::function<std::optional<std::int32_t>(const std::string& serverIP)> probe,
                          std::function<void(std::function<void()>)> schedule,
                          std::function<void(const Outcome&)> report);

    void reprobe(const std::string& serverIP, std::int32_t current);
    /// Forgets a value that waits for its confirmation.
    void reset();

private:
    Outcome evaluate(std::optional<std::int32_t> measured, std::int32_t current);

    std::function<std::optional<std::int32_t>(const std::string&)> probe_;
    std::function<void(std::function<void()>)> schedule_;
    std::function<void(const Outcome&)> report_;
    std::optional<std::int32_t> candidate_; // touched only by scheduled closures
};

} // namespace kestovane
