#pragma once
// Versions as texts and as values that can be ordered, after Semantic Versioning 2.0.0. A program's build number comes
// with its version, but only `isEarlierBuild` looks at it.

#include "coding/Record.h"
#include "platform/Bundle.h"

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace kestovane {

struct KRSemanticVersion {
    std::int64_t major = 0;
    std::int64_t minor = 0;
    std::int64_t patch = 0;
    std::int64_t build = 0;              // 0 is none
    std::vector<std::string> prerelease; // the parts between the dots; none for a release
    std::string metadata;
    CODING_FIELDS(KRSemanticVersion, major, minor, patch, build, prerelease, metadata)

    /// "1.2.3", "v1.2.3-beta.2+exp.sha"; nothing for any other text. After the first one, a part of the prerelease that
    /// begins with "0" needs a letter in third place.
    static std::optional<KRSemanticVersion> parse(std::string_view);

    KRSemanticVersion settingBuild(std::int64_t) const;

    std::string description() const;
    /// With the build: "1.2.3+kr_build.45".
    std::string debugDescription() const;

    // By precedence: build and metadata don't count.
    friend bool operator==(const KRSemanticVersion&, const KRSemanticVersion&);
    friend std::weak_ordering operator<=>(const KRSemanticVersion&, const KRSemanticVersion&);
    /// In everything.
    bool isIdentical(const KRSemanticVersion& to) const;
    /// Of equal versions, the lower build comes first when both have one.
    bool isEarlierBuild(const KRSemanticVersion& than) const;
};

/// "5.0.0"_version, for versions that stand in the code. A wrong one ends the process.
KRSemanticVersion operator""_version(const char* text, std::size_t length);

/// Anything that has a version.
class KRSemanticVersionable {
public:
    virtual ~KRSemanticVersionable() = default;

    virtual std::string semanticVersionIdentifier() const = 0; // what has it
    virtual std::optional<std::string> versionString() const = 0;
    virtual std::optional<std::string> buildString() const = 0;
    /// Nothing without a usable version; a build that is no number is left out.
    virtual std::optional<KRSemanticVersion> semanticVersion() const;
};

/// A packaged program; the main application is called "main".
class VersionedBundle : public KRSemanticVersionable {
public:
    explicit VersionedBundle(platform::Bundle bundle) : bundle_(std::move(bundle)) {}

    std::string semanticVersionIdentifier() const override;
    std::optional<std::string> versionString() const override;
    std::optional<std::string> buildString() const override;

private:
    platform::Bundle bundle_;
};

} // namespace kestovane

template <>
struct std::hash<kestovane::KRSemanticVersion> {
    std::size_t operator()(const kestovane::KRSemanticVersion&) const;
};
