#pragma once

#include <string_view>

namespace engine::certificates {

/// The root that every server's signing certificate must lead to, as PEM. Part of the build, in a library of its
/// own (tellun_pinned_root), so that a program can be linked with another one.
std::string_view pinnedRootCertificate();

} // namespace engine::certificates
