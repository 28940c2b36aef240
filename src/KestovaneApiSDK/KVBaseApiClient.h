#pragma once

#include "KestovaneApiSDK/KVApiError.h"
#include "coding/Json.h"
#include "platform/http/Session.h"

#include <source_location>

namespace kestovane {

/// Hears of every request and answer, without their contents. Called on the client's queue.
class KVLoggerProtocol {
public:
    virtual ~KVLoggerProtocol() = default;
    virtual void log(const std::string& message, const std::string& file, const std::string& function, int line) = 0;
    void logApiEvent(const std::string& message, const std::source_location& site = std::source_location::current()) {
        log(message, site.file_name(), site.function_name(), static_cast<int>(site.line()));
    }
};

/// Sends requests and turns their answers into records. No call blocks, and every failure is a `KVApiError`. Requests
/// under way outlive the client. Safe from any thread.
class KVBaseApiClient {
public:
    KVBaseApiClient(platform::http::Session session, std::shared_ptr<KVLoggerProtocol> logger);

    /// What is under way fails with `KVApiError::cancelled()`.
    void cancelAllOperations() const { state_->session.cancelAll(); }

protected:
    template <class T = void>
    using Promise = platform::Promise<T>;
    using Request = platform::Result<platform::http::Request>;

    /// The answer as it came; absent when it is empty and its status doesn't say that it has to be.
    Promise<std::optional<platform::Bytes>> doRequestData(const Request& request) const;

    /// Only waits for success.
    Promise<> doRequest(const Request& request) const {
        const Promise<> result;
        doRequestData(request).then(
            [result](const auto& body) { result.settle(body ? platform::Result<>() : platform::fail(body.error())); });
        return result;
    }

    template <class T>
    Promise<T> doRequest(const Request& request) const {
        return decoded<T>(request, [](std::string_view text) { return coding::fromJson<T>(text); });
    }

    /// Whichever of the two records the answer is; `T` when it is both.
    template <class T, class U>
    Promise<std::pair<std::optional<T>, std::optional<U>>> doRequest(const Request& request) const {
        using Pair = std::pair<std::optional<T>, std::optional<U>>;
        return decoded<Pair>(request, [](std::string_view text) -> platform::Result<Pair> {
            if (auto first = coding::fromJson<T>(text)) return Pair(std::move(*first), std::nullopt);
            auto second = coding::fromJson<U>(text);
            if (!second) return platform::fail(second.error());
            return Pair(std::nullopt, std::move(*second));
        });
    }

private:
    struct State {
        const platform::http::Session session;
        const std::shared_ptr<KVLoggerProtocol> logger;
        platform::Queue queue{"KVBaseApiClient"};

        platform::Result<std::optional<platform::Bytes>>
        handleResponse(const platform::Result<platform::http::Response>&, const std::string& url) const;
    };

    template <class T, class Decode>
    Promise<T> decoded(const Request& request, Decode decode) const {
        const Promise<T> result;
        doRequestData(request).then([=](const platform::Result<std::optional<platform::Bytes>>& body) {
            if (!body) return (void)result.reject(body.error());
            auto value = *body ? decode(platform::textOf(**body)) : platform::fail("no body");
            result.settle(value ? std::move(value) : platform::fail(mapError(*body).asError({value.error()})));
        });
        return result;
    }
    static KVApiError mapError(const std::optional<platform::Bytes>& body);

    std::shared_ptr<State> state_;
};

} // namespace kestovane
