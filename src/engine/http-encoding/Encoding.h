#pragma once
// Content encodings of HTTP bodies by their names, beyond the gzip that the transports undo by themselves. None is
// registered at start.

#include "platform/http/Request.h"

#include <memory>

namespace engine::http_encoding {

class Encoding {
public:
    virtual ~Encoding() = default;
    virtual platform::Bytes Compress(platform::ByteView plain) const = 0;
    /// Decodes the response's body in place.
    virtual platform::Result<> Decompress(platform::http::Response&) const = 0;
};

/// Under the name that the "Content-Encoding" header uses; replaces an earlier one.
void registerEncoding(const std::string& name, std::shared_ptr<const Encoding>);

/// Undoes each encoding that the header names, in its order. "encoding: unsupported encoding '…'"
platform::Result<> Decompress(platform::http::Response&);

} // namespace engine::http_encoding
