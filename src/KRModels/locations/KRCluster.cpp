/*
 * Turns database records into KRCluster values, and works out the figures, texts and host names
 * that go with them. KRCluster::from starts an empty path and hands it to build, which checks the
 * record's ID, converts its entry servers, calls itself for the exit and via locations, and leaves
 * names and region to Location::from. Failures come back as error results; bad IDs and circular
 * links are logged as well. The setting methods leave the cluster alone and return a changed copy.
 */
#include "KRModels/locations/KRCluster.h"

#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/AppFoundation/Locale.h"
#include "KRModels/locations/LocationCluster.h"

#include <algorithm>
#include <fmt/format.h>
#include <ranges>

namespace kestovane {

using platform::fail;
using platform::Result;
using platform::Uuid;

const platform::Error KRCluster::Error::persistentClusterHasNotValidID{"the location's ID is no UUID"};
const platform::Error KRCluster::Error::circularReferenceDetected{"the location leads back to itself"};
const platform::Error KRCluster::UnrestrictedDetails::Error::persistentDetailsHasNotValidID{
    "the entry server's ID is no UUID"};

namespace {

void logError(const char* message, const char* function) {
    DiagLog::shared()->logError(message, {}, {"KRModels/KRCluster", function});
}

/// The length of "de-fra-st014" when the host name begins like that, else 0.
std::size_t serverNumberEnd(std::string_view hostname) {
    constexpr std::string_view form = "aa-aaa-st000"; // of any small letters and digits
    // The cut to twelve characters lets anything follow the form, and a shorter name fails because
    // the lengths differ.
    bool matches = std::ranges::equal(hostname.substr(0, form.size()), form, [](char c, char expected) {
        return expected == 'a' ? c >= 'a' && c <= 'z' : expected == '0' ? c >= '0' && c <= '9' : c == expected;
    });
    return matches ? form.size() : 0;
}

std::optional<std::string> serverNumber(const std::string& hostname) {
    std::size_t end = serverNumberEnd(hostname);
    // For "de-fra-st014" the end is 12, so the three characters from 9 on give "#014".
    return end ? std::optional("#" + hostname.substr(end - 3, 3)) : std::nullopt;
}

bool hasLoad(KRClusterType type) {
    return type == KRClusterType::generic || type == KRClusterType::static_ || type == KRClusterType::obfuscated;
}

/// `above` are the records on the way to this one, by their IDs.
Result<KRCluster> build(const LocationCluster& record, const std::optional<std::string>& localizedName,
                        std::vector<std::string_view>& above) {
    constexpr const char* function = "init(locationCluster:localizedName:visitedIds:)";
    // The path holds only the records being built right now, so one location may serve as both
    // exit and via without counting as a loop. It stores views of the IDs, so the records must
    // stay in place until build returns.
    if (std::ranges::find(above, record.id) != above.end()) {
        logError("KRCluster circular reference detected", function);
        return fail(KRCluster::Error::circularReferenceDetected);
    }
    std::optional<Uuid> id = Uuid::parse(record.id);
    if (!id) {
        logError("KRCluster cluster ID is not vaid UUID", function);
        return fail(KRCluster::Error::persistentClusterHasNotValidID);
    }

    // A type that KRClusterType doesn't know becomes generic, and is then given a load below like
    // any generic location.
    KRCluster cluster{
        .id = *id,
        .hostname = record.hostname,
        .serverNumber = serverNumber(record.hostname),
        .connectionsCount = record.connectionsCount,
        .lastConnectionDate = record.lastConnectionDate,
        .type = coding::fromRaw<KRClusterType>(record.type).value_or(KRClusterType::generic),
        .pubKey = record.pubKey,
        .vpnProtocol = record.vpnProtocol,
        .isDedicatedIpRetired = record.isDedicatedIpRetired,
        .isAvailable = record.isAvailable,
    };
    for (const auto& server : record.unrestrictedServers) {
        auto details = KRCluster::UnrestrictedDetails::from(*server);
        // One entry server with a bad ID fails the whole cluster, unlike a bad exit or via
        // location.
        if (!details) return fail(details.error());
        cluster.unrestrictedDetails.push_back(std::move(*details));
    }

    above.push_back(record.id);
    auto linked = [&](const auto& link) -> std::shared_ptr<const KRCluster> {
        if (!link) return nullptr;
        Result<KRCluster> other = build(*link, {}, above);
        // A failed link turns into null instead of an error. If A exits through B and B through A,
        // building B finds A on the path, so A gets a B that has no exit of its own.
        return other ? std::make_shared<const KRCluster>(std::move(*other)) : nullptr;
    };
    cluster.exitCluster = linked(record.exitLocation);
    cluster.skyvalineViaCluster = linked(record.viaLocation);
    // Each return of this function lies before the push or after this pop, so a failed link leaves
    // the path as it was.
    above.pop_back();

    if (record.dedicatedServerIp && record.dedicatedServerId)
        cluster.dedicatedServer = KRDedicatedServer{*record.dedicatedServerIp, *record.dedicatedServerId};
    auto location = KRCluster::Location::from(&record, cluster.serverNumber, localizedName);
    if (!location) return fail(location.error());
    cluster.location = std::move(*location);
    if (hasLoad(cluster.type)) cluster.load = {record.load};
    for (const std::string& tag : record.tags) cluster.tags.emplace_back(tag);
    return cluster;
}

} // namespace

Result<KRCluster> KRCluster::from(const LocationCluster& record, const std::optional<std::string>& localizedName) {
    std::vector<std::string_view> above;
    return build(record, localizedName, above);
}

// The load is part of identity(), so with a new figure the copy no longer equals the original, and
// hashed containers treat it as another key. The same goes for the flag set below.
KRCluster KRCluster::settingLoad(Load load) const {
    KRCluster other = *this;
    other.load = load;
    return other;
}

KRCluster KRCluster::settingCountryHasSingleLocation(bool countryHasSingleLocation) const {
    KRCluster other = *this;
    other.location.country.countryHasSingleLocation = countryHasSingleLocation;
    return other;
}

bool KRCluster::isTemporaryMultihopLocation() const { return id == Constants::temporaryMultihopLocationId; }

std::string KRCluster::description() const {
    return fmt::format(R"-(KRCluster(id: "{}", location: "Location(code: "{}", name: "{}")", hostname: "{}"))-",
                       id.text(), location.code, location.name, hostname);
}

std::string KRCluster::authenticatingServerAddress(const std::string& from, bool isVallorinOn, bool isDedicatedIP) {
    constexpr std::string_view suffix = "-qz";
    if (!isVallorinOn) {
        std::string address = from;
        for (std::size_t i = 0; (i = address.find(suffix, i)) != address.npos;) address.erase(i, suffix.size());
        return address;
    }

    auto parts = [](std::string_view text, char separator) {
        std::vector<std::string> parts;
        for (auto part : std::views::split(text, separator))
            if (!part.empty()) parts.emplace_back(part.begin(), part.end());
        return parts;
    };
    std::vector<std::string> labels = parts(from, '.');
    // Empty parts are dropped, so an empty text or one of dots alone leaves no label to work on.
    if (labels.empty()) return from;

    std::string label = labels.front();
    // Both "de-fra-7" and "de-fra-st014-qz" shrink to "de-fra" here; a label with fewer than three
    // or more than four pieces goes on unchanged.
    if (isDedicatedIP) // its own number goes
        if (auto pieces = parts(label, '-'); pieces.size() == 3 || pieces.size() == 4)
            label = pieces[0] + "-" + pieces[1];
    // Cuts "-st014", the last six characters of the form, so that "de-fra-st014.x.y" ends up as
    // "de-fra-qz.x.y".
    if (std::size_t end = serverNumberEnd(label)) label.erase(end - 6, 6);
    if (!label.ends_with(suffix)) labels.front() = label.append(suffix);
    return fmt::format("{}", fmt::join(labels, "."));
}

const std::string& KRCluster::bestLocaleIdentifierForClusters() {
    static const std::string identifier = Locale::preferred();
    return identifier;
}

Result<KRCluster::UnrestrictedDetails> KRCluster::UnrestrictedDetails::from(const UnrestrictedServer& server) {
    if (auto id = Uuid::parse(server.id)) return UnrestrictedDetails{*id, server.entry};
    logError("KRCluster unrestricted server ID is an invalid UUID.", "init(unrestrictedServer:)");
    return fail(Error::persistentDetailsHasNotValidID);
}

std::string KRCluster::UnrestrictedDetails::description() const {
    return fmt::format(R"(UnrestrictedDetails(id: "{}", entryIPValue: "{}"))", id.text(), entryIPValue);
}

// MARK: load and tags

KRCluster::Load::LoadType::LoadType(std::int64_t load)
    : band_(load < 0 || load > 100 ? unknown
            : load <= 5            ? empty
            : load <= 20           ? low
            : load <= 50           ? mid
            : load <= 65           ? midHigh
            : load <= 80           ? high
                                   : full),
      unknownLoad_(band_ == unknown ? load : 0) {}

std::int64_t KRCluster::Load::LoadType::percentageValue() const {
    // Indexed by Band, so the two orders must match: a load of 60 falls in midHigh and shows as
    // 49, an unknown one shows as 0.
    constexpr std::int64_t values[] = {5, 20, 32, 49, 56, 66, 0};
    return values[band_];
}

bool operator<(const KRCluster::Load::LoadType& a, const KRCluster::Load::LoadType& b) {
    using enum KRCluster::Load::LoadType::Band;
    // Two unknown loads compare by their raw figures, so -1 comes before 120. An unknown load is
    // never less than a known one.
    if (a.band_ == unknown) return b.band_ == unknown && a.unknownLoad_ < b.unknownLoad_;
    return b.band_ == unknown ? a.band_ == empty : a.band_ < b.band_;
}

std::vector<KRCluster::Tag> KRCluster::Tag::allCases{virtual_, p2p, physical};

std::string KRCluster::Tag::localizedTitle() const {
    if (*this == virtual_) return "Virtual";
    if (*this == p2p) return "P2P";
    return *this == physical ? "Physical" : rawValue_;
}

std::optional<std::string> KRCluster::Tag::localizedDescription() const {
    if (*this == virtual_) return "VIRTUAL";
    if (*this == p2p) return "P2P DESCRIPTION";
    return *this == physical ? std::optional("PHYSICAL DESCRIPTION") : std::nullopt;
}

std::function<bool(const LocationCluster&)> KRCluster::Tag::clustersPredicate() const {
    // Takes a copy of the text, so the predicate may outlive the tag.
    return [tag = rawValue_](const LocationCluster& record) {
        return std::ranges::find(record.tags, tag) != record.tags.end();
    };
}

} // namespace kestovane
