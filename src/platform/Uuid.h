#pragma once
// Universally unique identifiers.

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

struct Uuid {
    std::array<std::uint8_t, 16> bytes{};

    /// A new one, of version 4.
    static Uuid random();
    /// 36 characters in either letter case; nothing for any other text.
    static std::optional<Uuid> parse(std::string_view text);
    /// 36 characters, upper case.
    std::string text() const;

    friend auto operator<=>(const Uuid&, const Uuid&) = default;
};

} // namespace platform

template <>
struct std::hash<platform::Uuid> {
    std::size_t operator()(const platform::Uuid& uuid) const noexcept {
        return std::hash<std::string_view>()({reinterpret_cast<const char*>(uuid.bytes.data()), uuid.bytes.size()});
    }
};
