#pragma once
// Text forms of bytes and numbers.

#include "platform/Bytes.h"
#include "platform/Clock.h"

#include <optional>
#include <string>

namespace coding {

std::string base64(platform::ByteView);
std::string base64Url(platform::ByteView); // "-" and "_", with padding
/// Nothing when the text is not Base64 with its padding, of the same alphabet.
std::optional<platform::Bytes> fromBase64(std::string_view);
std::optional<platform::Bytes> fromBase64Url(std::string_view);

std::string hex(platform::ByteView); // lower case

/// Whether the bytes are well-formed UTF-8: no overlong forms, no surrogates, nothing above U+10FFFF.
bool isUtf8(platform::ByteView);

/// A text from elsewhere, fit for a log or a terminal: control characters stand there as "\\x0a".
std::string printable(std::string_view text);

/// The shortest decimal text that reads back as the same value: "1.5", "2.0", "1e+21".
std::string shortest(double);

/// Units from hours to nanoseconds, none that is not needed: "1h0m0.5s", "1.5s", "25ms", "0s".
std::string durationText(platform::Duration);

} // namespace coding
