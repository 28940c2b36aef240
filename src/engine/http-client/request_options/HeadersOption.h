#pragma once

#include "engine/http-client/request_options/Option.h"

#include <map>

namespace engine::http_client {

/// Adds header fields, beside values that the request has already.
class HeadersOption final : public Option {
public:
    explicit HeadersOption(std::map<std::string, std::string> headers) : headers_(std::move(headers)) {}

    RequestHandler Apply(RequestHandler next) const override {
        return [headers = headers_, next = std::move(next)](http::Request& request) {
            for (const auto& [name, value] : headers) request.headers.add(name, value);
            return next(request);
        };
    }

private:
    std::map<std::string, std::string> headers_;
};

/// The same for fields that prove who sends.
using AuthHeadersOption = HeadersOption;

} // namespace engine::http_client
