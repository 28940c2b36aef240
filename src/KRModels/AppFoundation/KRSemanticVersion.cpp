/*
 * Reads versions from text, writes them back and orders them, and builds them from what a bundle
 * says about itself. Parsing cuts the text from the back, metadata first, then prerelease, then
 * the three numbers, and gives up at the first part that doesn't fit. Equality, order and hash
 * leave out build and metadata; `isEarlierBuild` adds the build on top of them, which KRMigrator
 * relies on.
 */
#include "KRModels/AppFoundation/KRSemanticVersion.h"

#include "BundleUtils/BundleUtils.h"
#include "platform/Number.h"

#include <algorithm>
#include <iostream>

namespace kestovane {

namespace {

constexpr std::string_view digits = "0123456789";
constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-"; // as versions count them

// Refusing empty text is what rejects doubled or trailing dots, as in "1.0.0-a..b".
bool isPart(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return digits.contains(c) || letters.contains(c); });
}

/// Numbers don't begin with "0".
bool isPrereleasePart(std::string_view text, bool isFirst) {
    if (!isPart(text)) return false;
    if (text[0] != '0') return true;
    return isFirst ? text.find_first_of(letters) != text.npos : text.size() > 2 && letters.contains(text[2]);
}

// Keeps empty parts, so that callers can refuse them: "1..2" gives "1", "" and "2", and an empty
// text gives one empty part.
std::vector<std::string> split(std::string_view text) {
    std::vector<std::string> parts;
    for (std::size_t begin = 0, end = 0; end != text.npos; begin = end + 1) {
        end = text.find('.', begin);
        parts.emplace_back(text.substr(begin, end - begin));
    }
    return parts;
}

std::string joined(const std::vector<std::string>& parts) {
    std::string text;
    for (const std::string& part : parts) text += (text.empty() ? "" : ".") + part;
    return text;
}

/// Numbers come first, by value; texts follow, by their characters.
std::weak_ordering comparePart(const std::string& a, const std::string& b) {
    // By value "beta.2" comes before "beta.11", which plain text order would turn round; "alpha.1"
    // comes before "alpha.beta" because a number precedes a text.
    const auto left = platform::signedNumberIn<std::int64_t>(a), right = platform::signedNumberIn<std::int64_t>(b);
    if (left && right) return *left <=> *right;
    if (left || right) return left ? std::weak_ordering::less : std::weak_ordering::greater;
    return a <=> b;
}

} // namespace

std::optional<KRSemanticVersion> KRSemanticVersion::parse(std::string_view text) {
    KRSemanticVersion version;
    if (text.starts_with('v')) text.remove_prefix(1);
    // The plus has to be looked for before the dash, since metadata may contain dashes:
    // "1.0.0+a-b" has no prerelease. "v1.2.3-beta.2+exp.sha" leaves "exp.sha", then "beta" and
    // "2", then "1.2.3".
    if (std::size_t plus = text.find('+'); plus != text.npos) {
        version.metadata = text.substr(plus + 1);
        text = text.substr(0, plus);
        if (!std::ranges::all_of(split(version.metadata), isPart)) return std::nullopt;
    }
    if (std::size_t dash = text.find('-'); dash != text.npos) {
        version.prerelease = split(text.substr(dash + 1));
        text = text.substr(0, dash);
        for (const std::string& part : version.prerelease)
            if (!isPrereleasePart(part, &part == &version.prerelease.front())) return std::nullopt;
    }
    const std::vector<std::string> core = split(text);
    if (core.size() != 3) return std::nullopt;
    std::int64_t* const numbers[] = {&version.major, &version.minor, &version.patch};
    for (std::size_t i = 0; i < core.size(); ++i) {
        const auto number = platform::signedNumberIn<std::int64_t>(core[i]);
        // Digits alone, and no leading zero: "0" passes, "01" doesn't.
        const bool isPlain = core[i].find_first_not_of(digits) == core[i].npos;
        if (!number || !isPlain || (core[i].size() > 1 && core[i][0] == '0')) return std::nullopt;
        *numbers[i] = *number;
    }
    return version;
}

KRSemanticVersion operator""_version(const char* text, std::size_t length) {
    // Checked when the expression is evaluated, not when it is compiled, so a wrong literal in a
    // rare branch shows only once that branch runs.
    if (auto version = KRSemanticVersion::parse({text, length})) return *version;
    std::cerr << "Wrong string literal" << std::endl;
    std::abort();
}

KRSemanticVersion KRSemanticVersion::settingBuild(std::int64_t number) const {
    KRSemanticVersion version = *this;
    version.build = number;
    return version;
}

// The build is left out, so a version stored this way and parsed again has build 0. That holds for
// KRMigrator's last known version.
std::string KRSemanticVersion::description() const {
    std::string text = std::to_string(major) + "." + std::to_string(minor) + "." + std::to_string(patch);
    if (!prerelease.empty()) text += "-" + joined(prerelease);
    if (!metadata.empty()) text += "+" + metadata;
    return text;
}

std::string KRSemanticVersion::debugDescription() const {
    if (build < 1) return description();
    // Existing metadata is continued with a dot, as a second plus isn't allowed: "1.2.3+exp"
    // becomes "1.2.3+exp.kr_build.45". `parse` refuses the result because of the underscore.
    return description() + (metadata.empty() ? "+" : ".") + "kr_build." + std::to_string(build);
}

bool operator==(const KRSemanticVersion& a, const KRSemanticVersion& b) {
    return a.major == b.major && a.minor == b.minor && a.patch == b.patch && a.prerelease == b.prerelease;
}

std::weak_ordering operator<=>(const KRSemanticVersion& a, const KRSemanticVersion& b) {
    if (auto order = std::tie(a.major, a.minor, a.patch) <=> std::tie(b.major, b.minor, b.patch); order != 0)
        return order;
    // A release comes after everything that leads to it.
    if (a.prerelease.empty() || b.prerelease.empty()) return a.prerelease.empty() <=> b.prerelease.empty();
    // When one list is the beginning of the other, the shorter comes first: "1.0.0-alpha" before
    // "1.0.0-alpha.1".
    return std::lexicographical_compare_three_way(a.prerelease.begin(), a.prerelease.end(), b.prerelease.begin(),
                                                  b.prerelease.end(), comparePart);
}

bool KRSemanticVersion::isIdentical(const KRSemanticVersion& to) const {
    return *this == to && build == to.build && metadata == to.metadata;
}

bool KRSemanticVersion::isEarlierBuild(const KRSemanticVersion& than) const {
    // Build 45 is earlier than 46 of the same version, but a missing build is neither earlier nor
    // later than any other, so the answer is false both ways round.
    if (*this == than) return build != 0 && than.build != 0 && build < than.build;
    return *this < than;
}

std::optional<KRSemanticVersion> KRSemanticVersionable::semanticVersion() const {
    auto version = KRSemanticVersion::parse(versionString().value_or(""));
    if (!version) return std::nullopt;
    // A missing build becomes 0 too, which `isEarlierBuild` takes as none.
    return version->settingBuild(platform::signedNumberIn<std::int64_t>(buildString().value_or("")).value_or(0));
}

namespace {

std::optional<std::string> value(const platform::Bundle& bundle, const char* key) {
    auto found = bundle.info.find(key);
    return found == bundle.info.end() ? std::nullopt : std::optional(found->second);
}

} // namespace

std::string VersionedBundle::semanticVersionIdentifier() const {
    // KRMigrator files its record under this text. A bundle without an identifier goes by its
    // path, so moving it makes it look like one that has never been migrated.
    return bundle_ == BundleUtils::mainApp() ? "main" : bundle_.identifier.value_or(bundle_.path);
}
std::optional<std::string> VersionedBundle::versionString() const {
    return value(bundle_, "CFBundleShortVersionString");
}
std::optional<std::string> VersionedBundle::buildString() const { return value(bundle_, "CFBundleVersion"); }

} // namespace kestovane

std::size_t std::hash<kestovane::KRSemanticVersion>::operator()(const kestovane::KRSemanticVersion& version) const {
    // Equal versions must have equal hashes. Metadata is cleared here and `description` omits the
    // build, so "1.2.3+a" and "1.2.3" both hash as "1.2.3".
    kestovane::KRSemanticVersion compared = version;
    compared.metadata.clear();
    return std::hash<std::string>()(compared.description());
}
