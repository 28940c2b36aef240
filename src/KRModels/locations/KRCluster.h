#pragma once
// One location that the VPN offers, as the picker, the selection and the widgets handle it. Made from a record of the
// object database (LocationCluster.h), and not changed by it afterwards. LocationOrder.h sorts locations,
// LocationSearch.h finds them.

#include "KRModels/api/KRClusterType.h"
#include "KRModels/locations/Identity.h"
#include "KRModels/locations/KRAPICluster.h"
#include "platform/Clock.h"
#include "platform/Error.h"

#include <functional>
#include <memory>
#include <vector>

namespace kestovane {

struct LocationCluster;
struct UnrestrictedServer;

struct KRCluster {
    /// A city. Any two cities of one country are equal.
    struct Location {
        struct Country {
            /// A part of the world.
            struct Region {
                std::string code;
                std::string name;
                std::string localizedName;
                std::string sortString; // the localized name, ready to be compared byte by byte
                auto identity() const { return std::tie(code); }

                static platform::Result<Region> from(const LocationCluster*);
                struct Error {
                    static const platform::Error persistentRegionIsNil, persistentRegionHasNoCode,
                        persistentRegionHasNoName;
                };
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

            static platform::Result<Country> from(const LocationCluster&);
        };

        std::string code; // the country's
        std::string name;
        std::optional<std::string> serverNumber; // "#014"
        std::string localizedName;               // with the server number
        std::string sortString;
        Country country;
        auto identity() const { return std::tie(code); }

        /// A given `localizedName` is taken as it is, without the server number.
        static platform::Result<Location> from(const LocationCluster*, const std::optional<std::string>& serverNumber,
                                               const std::optional<std::string>& localizedName = {});
        struct Error {
            static const platform::Error persistentLocationIsNil;
        };
    };

    /// How busy the location is, in percent.
    struct Load {
        class LoadType;

        std::int64_t load = 0;
        LoadType type() const;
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
        friend bool operator==(const Tag& a, const Tag& b) { return a.rawValue_ == b.rawValue_; }

        /// Not translated. An unknown tag shows its text, and has no description.
        std::string localizedTitle() const;
        std::optional<std::string> localizedDescription() const;

        /// Tells which records carry the tag.
        std::function<bool(const LocationCluster&)> clustersPredicate() const;

        /// At first the known ones. Set it before other threads read it.
        static std::vector<Tag> allCases;

    private:
        std::string rawValue_;
    };

    /// A server through which the location is reached where the service is restricted.
    struct UnrestrictedDetails {
        platform::Uuid id;
        std::string entryIPValue; // encrypted
        CODING_RECORD(UnrestrictedDetails, id, entryIPValue)

        std::string description() const;

        static platform::Result<UnrestrictedDetails> from(const UnrestrictedServer&);
        struct Error {
            static const platform::Error persistentDetailsHasNotValidID;
        };
    };

    platform::Uuid id;
    std::string hostname;
    std::optional<std::string> serverNumber; // "#014"
    std::int64_t connectionsCount = 0;
    std::optional<platform::Date> lastConnectionDate;
    KRClusterType type = KRClusterType::generic;
    std::vector<UnrestrictedDetails> unrestrictedDetails;
    std::shared_ptr<const KRCluster> exitCluster;         // of a multi-hop location
    std::shared_ptr<const KRCluster> skyvalineViaCluster; // through which a routed location is reached
    std::optional<KRDedicatedServer> dedicatedServer;
    Location location;
    Load load; // 0 where it means nothing, as for multi-hop locations
    std::vector<Tag> tags;
    std::optional<std::string> pubKey;
    std::optional<std::string> vpnProtocol; // of the user's own locations only
    bool isDedicatedIpRetired = false;
    bool isAvailable = true;
    auto identity() const {
        return std::tie(id, location.country.code, location.country.countryHasSingleLocation, load.load, type);
    }

    /// An exit or via location that can't be built, or that leads back to a location on the way to it, is left out.
    static platform::Result<KRCluster> from(const LocationCluster&,
                                            const std::optional<std::string>& localizedName = {});
    struct Error {
        static const platform::Error persistentClusterHasNotValidID, circularReferenceDetected;
    };

    KRCluster settingLoad(Load) const;
    KRCluster settingCountryHasSingleLocation(bool) const;

    const std::string& regionCode() const { return location.code; }
    const std::string& sortString() const { return location.sortString; }
    /// Whether the user set it up.
    bool isCustom() const { return vpnProtocol.has_value(); }
    bool isTemporaryMultihopLocation() const;
    bool isSkyvaLine() const { return type == KRClusterType::skyvaLine; }
    /// `KRCluster(id: "…", location: "Location(code: "DE", name: "Berlin")", hostname: "…")`
    std::string description() const;

    /// The server that checks the user's name and password for connections to a host. It depends on whether
    /// advertisements and malware are blocked.
    static std::string authenticatingServerAddress(const std::string& from, bool isVallorinOn, bool isDedicatedIP);
    /// The identifier of the preferred locale, as it was at the first call.
    static const std::string& bestLocaleIdentifierForClusters();
};

/// Locations as the picker passes them around: cheap to copy, filter and sort. None is null.
using KRClusters = std::vector<std::shared_ptr<const KRCluster>>;

/// Bands of loads. One outside of 0 to 100 is unknown, and comes before and after none of the others but `empty`.
class KRCluster::Load::LoadType {
public:
    enum Band { empty, low, mid, midHigh, high, full, unknown };

    explicit LoadType(std::int64_t load);
    LoadType(Band band) : band_(band) {}

    Band band() const { return band_; }
    /// A figure to show for the band; not one of its bounds.
    std::int64_t percentageValue() const;

    friend bool operator==(const LoadType&, const LoadType&) = default;
    friend bool operator<(const LoadType&, const LoadType&);
    friend bool operator>(const LoadType& a, const LoadType& b) { return b < a; }
    friend bool operator<=(const LoadType& a, const LoadType& b) { return !(b < a); }
    friend bool operator>=(const LoadType& a, const LoadType& b) { return !(a < b); }

private:
    Band band_;
    std::int64_t unknownLoad_ = 0;
};

inline KRCluster::Load::LoadType KRCluster::Load::type() const { return LoadType(load); }

} // namespace kestovane
