#pragma once

#include "KRAPI/APIHostManager.h"
#include "KRAPI/UserTokenRequestAdapter.h"
#include "coding/Json.h"

namespace kestovane {

/// What the errors of the REST API carry: `error.as<KRAPIError>()`. When the service refuses something, `status` and
/// `body` say why, for the choice of the text that the user reads (`L10n::Error`).
using KRAPIError = http::ClientError;

/// The headers that go with every request to the REST API.
http::Headers kr_default();

struct KRAPIManagerSettings {
    std::shared_ptr<APIHostManager> hosts = std::make_shared<APIHostManager>();
    TokenSource tokens = [](auto, const auto&) { return platform::fail("there is no token"); };
    std::function<bool()> isReachable = [] { return true; }; // whether there is a network
    std::shared_ptr<http::RoundTripper> transport = newTransport();

    static std::shared_ptr<http::RoundTripper> newTransport();
};

/// Sends the operations of the REST API. Its calls block the calling thread; any thread may call.
class KRAPIManager {
public:
    explicit KRAPIManager(const KRAPIManagerSettings&);

    /// The answer's record. Every status but 200 to 299 is an error. Ends within a minute, or with the context.
    template <class Answer>
    platform::Result<Answer> send(const Operation<Answer>& operation,
                                  const platform::Context& context = platform::Context()) const {
        platform::Result<platform::Bytes> body = exchange(operation, context);
        if (!body) return platform::fail(body.error());
        if constexpr (std::is_same_v<Answer, platform::Bytes>) {
            return body;
        } else if constexpr (!std::is_void_v<Answer>) {
            platform::Result<Answer> answer = coding::fromJson<Answer>(platform::textOf(*body));
            return answer ? std::move(answer) : platform::fail(unreadable(answer.error()));
        } else {
            return {};
        }
    }

    /// Every call under way fails.
    void cancelAll() const { session_.cancelAll(); }

private:
    platform::Result<platform::Bytes> exchange(const Endpointable&, const platform::Context&) const;
    static platform::Error unreadable(const platform::Error&);

    http::Session session_;
};

} // namespace kestovane
