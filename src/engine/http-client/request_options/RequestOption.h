#pragma once

#include "engine/http-client/request_options/Option.h"

namespace engine::http_client {

/// Sets the Host header, and whether the connection is closed after the response.
class RequestOption final : public Option {
public:
    RequestOption(std::string host, bool close) : Host(std::move(host)), Close(close) {}

    RequestHandler Apply(RequestHandler next) const override {
        return [host = Host, close = Close, next = std::move(next)](http::Request& request) {
            request.host = host;
            request.close = close;
            return next(request);
        };
    }

    const std::string Host;
    const bool Close;
};

} // namespace engine::http_client
