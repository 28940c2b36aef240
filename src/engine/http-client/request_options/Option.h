#pragma once
// What can be added to a request on its way out, one wrapped around the other.

#include "platform/http/Request.h"

#include <functional>
#include <memory>

namespace engine::http_client {

namespace http = platform::http;

/// Sends a request, which it may change, and returns the response.
using RequestHandler = std::function<platform::Result<http::Response>(http::Request&)>;

class Option {
public:
    virtual ~Option() = default;
    /// A handler that does its work and then calls `next`.
    virtual RequestHandler Apply(RequestHandler next) const = 0;
    /// Options of lower priority wrap the request more closely.
    virtual int GetPriority() const { return 255; }
};
using Options = std::vector<std::shared_ptr<const Option>>;

} // namespace engine::http_client
