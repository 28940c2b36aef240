/*
 * Turns the former resolver file, or the target of the link in its place, into a block of marked
 * comment lines and back. comments() writes the block and in() recovers it, so both must agree on
 * the heading and the marks.
 */
#include "platform/network/ResolverOriginal.h"

#include <sstream>

namespace platform {

namespace {

constexpr std::string_view head = "# tellun-tunnel has written this: the VPN's servers. This stood here, and comes "
                                  "back with \"tellun-tunnel stop\":\n";
// Both marks must have the same length, as in() cuts either off by the size of lineMark.
constexpr std::string_view lineMark = "#|", linkMark = "#>";

} // namespace

std::optional<ResolverOriginal> ResolverOriginal::in(const std::string& content) {
    const std::size_t start = content.find(head);
    if (start == content.npos) return std::nullopt;
    ResolverOriginal original;
    std::istringstream lines(content.substr(start + head.size()));
    for (std::string line; std::getline(lines, line);) {
        const bool isLink = line.starts_with(linkMark);
        if (!isLink && !line.starts_with(lineMark)) break;
        // Puts newlines between lines, not after them. "a\n" is written as "#|a" and an empty
        // "#|", and comes back as "a\n".
        if (original.kind == Kind::file) original.text += '\n';
        original.kind = isLink ? Kind::link : Kind::file;
        original.text += line.substr(lineMark.size());
    }
    return original;
}

std::string ResolverOriginal::comments() const {
    std::string comments(head);
    if (kind == Kind::absent) return comments;
    comments += kind == Kind::link ? linkMark : lineMark;
    for (char character : text) {
        comments += character;
        if (character == '\n') comments += lineMark;
    }
    return comments + '\n';
}

} // namespace platform
