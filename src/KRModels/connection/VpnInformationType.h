#pragma once

#include "KRModels/AppFoundation/AttributedText.h"
#include "coding/Enum.h"

namespace kestovane {

/// A row of the view that tells about the VPN.
class VpnInformationType {
public:
    CODING_NESTED_ENUM_NAMES(Row, ipRotatorWithRange, ipRandomizer, connectionTime, ip, currentProtocol, killSwitch,
                             autoConnect, ipRotator, valLorin, invisibleOnLan, currentLocation, tarnwell)
    using enum Row;

    VpnInformationType(Row row) : row_(row) {}
    // These show the range in which the address changes.
    static VpnInformationType ipRotatorWithRangeOf(AttributedText range) {
        return {ipRotatorWithRange, std::move(range)};
    }
    static VpnInformationType ipRandomizerOf(AttributedText range) { return {ipRandomizer, std::move(range)}; }

    Row row() const { return row_; }
    std::optional<std::string> title() const;
    std::optional<std::string> subtitle() const;
    const std::optional<AttributedText>& attributedSubtitle() const { return range_; }
    bool isClickable() const { return row_ != connectionTime; }
    /// Whether it shows one that the user can change.
    bool isSetting() const;
    std::string accessabilityIdentified() const;

    friend bool operator==(const VpnInformationType&, const VpnInformationType&) = default;

private:
    VpnInformationType(Row row, AttributedText range) : row_(row), range_(std::move(range)) {}
    Row row_;
    std::optional<AttributedText> range_;
};

} // namespace kestovane
