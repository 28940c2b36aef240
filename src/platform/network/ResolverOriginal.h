#pragma once

#include <optional>
#include <string>

namespace platform {

/// What stood in the place of the machine's resolver file before the tunnel wrote its own. It is kept there, as
/// comments: so it takes no room elsewhere, is there after a power failure, and people find it too.
struct ResolverOriginal {
    enum class Kind { file, link, absent };
    Kind kind = Kind::absent;
    std::string text; // the file's content, or where the link leads

    /// Nothing when the tunnel has not written this content.
    static std::optional<ResolverOriginal> in(const std::string& content);
    /// What the tunnel's content begins with.
    std::string comments() const;
};

} // namespace platform
