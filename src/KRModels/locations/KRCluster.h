#pragma once
// One location that the VPN offers, as the picker, the selection and the widgets handle it. Made from a record of the
// object database, and never changed by it afterwards.

#include "KRModels/api/KRClusterType.h"
#include "KRModels/locations/Identity.h"
#include "platform/Clock.h"
#include "platform/Uuid.h"

#include <memory>
#include <vector>

namespace kestovane {

struct KRCluster {
    /// A city. Any two cities of one country are equal.
    struct Location {
        struct Country {
            /// A part of the world.
            struct Region {
                std::string code;
                std::string name;
                std::string localizedName;
                std::string sortString; // the localized name as sorting compares it
                auto identity() const { return std::tie(code); }
            };

            std::string code;
            std::string name;
            bool isExpanded = false;
            std::optional<platform::Date> lastConnectionDate;
            std::string localizedName;
            std::string sortString;
            Region region;
            bool countryHasSingleLocation = true;
            std::int64_t connectionsCount = 0;
            auto identity() const { return std::tie(code, countryHasSingleLocation); }
        };

        std::string code; // the country's
        std::string name;
        std::optional<std::string> serverNumber; // "#014"
        std::string localizedName;               // with the server number
        std::string sortString;
        Country country;
        auto identity() const { return std::tie(code); }
    };

    /// How busy the location is, in percent.
    struct Load {
        std::int64_t load = 0;
        friend auto operator<=>(const Load&, const Load&) = default;
    };

    /// What the location is good for. Any text is a tag.
    class Tag {
    public:
        CODING_NESTED_ENUM(Known, std::string_view, (virtual_, "virtual"), (p2p, "p2p"), (physical, "physical"))
        using enum Known;

        Tag(Known tag) : rawValue_(coding::rawValue(tag)) {}
        explicit Tag(std::string rawValue) : rawValue_(std::move(rawValue)) {}

        const std::string& rawValue() const { return rawValue_; }
        auto identity() const { return std::tie(rawValue_); }

    private:
        std::string rawValue_;
    };

    /// A server through which the location is reached where the service is restricted.
    struct UnrestrictedDetails {
        platform::Uuid id;
        std::string entryIPValue; // encrypted
        CODING_RECORD(UnrestrictedDetails, id, entryIPValue)
    };
};

} // namespace kestovane
