#pragma once

#include <string>

namespace kestovane::Sha512Util {

/// The SHA-512 digest of a text, in lower-case hexadecimal digits.
std::string sha512Hex(const std::string& string);

} // namespace kestovane::Sha512Util
