#pragma once
// What the clients of an API have in common: headers that go with every request, changes to it on its way out,
// redirects, further attempts, and one end for all that is under way.

#include "platform/Promise.h"
#include "platform/http/Request.h"

namespace platform::http {

/// Why a request has no usable answer; the errors of a session carry it: `error.as<ClientError>()`.
struct ClientError {
    enum class Kind {
        adaptationFailed, // something could not be put in, a token for instance
        explicitlyCancelled,
        notConnected, // the machine has no network
        connectionLost,
        taskFailed, // all else that can happen between sending and the last byte
        // Of those who look at the answer:
        responseValidationFailed,
        responseSerializationFailed,
    };
    Kind kind;
    int status = 0;     // of a response that failed validation
    std::string reason; // why an answer could not be read
    Bytes body;         // of a response that failed validation, as it came; it may hold what no log should show

    bool isExplicitlyCancelled() const { return kind == Kind::explicitlyCancelled; }
    /// Only for cancellations and unusable answers; other errors equal nothing, not even themselves.
    friend bool operator==(const ClientError&, const ClientError&);
};

/// Changes a request before it is sent. May block until the request's context ends.
using Adapter = std::function<Result<>(Request&)>;
/// How long to wait before the next attempt; nothing when it does not care for another one.
using Retrier = std::function<std::optional<Duration>(const Request&, const Error&, int attempts)>;

struct SessionSettings {
    std::shared_ptr<RoundTripper> transport;
    Headers defaultHeaders; // for what a request does not say itself
    /// Run in their order at every attempt, each on the result of the one before.
    std::vector<Adapter> adapters;
    std::vector<Retrier> retriers; // the first answer counts
    Duration timeout = std::chrono::minutes(1); // of each attempt; the request's context limits all of them
};

/// Safe from any thread.
class Session {
public:
    explicit Session(SessionSettings settings) : state_(std::make_shared<State>(std::move(settings))) {}

    /// Blocks until the response is complete, whatever its status, or the request's context has ended.
    ///
    /// Redirects never lead away from HTTPS. To another host goes neither a body nor a header of the request's own:
    /// a redirect that asks for that is the response.
    Result<Response> send(Request request) const;

    /// The same on a thread of its own. It goes on without the session.
    Promise<Response> start(Request request) const;

    /// Ends everything that was sent or started so far.
    void cancelAll() const;

private:
    struct State {
        explicit State(SessionSettings settings) : settings(std::move(settings)) {}
        Context contextFor(const Context&);
        Result<Response> send(const Request&) const;
        Result<Response> attempt(Request) const;
        Result<Response> follow(Request) const;
        bool redirect(Request&, const Response&) const;

        const SessionSettings settings;
        std::mutex mutex;
        std::stop_source all;
    };
    std::shared_ptr<State> state_;
};

/// What the library's own requests say: which codings and languages they take, and who asks. The first of `languages`
/// is the most preferred.
Headers defaultHeaders(const std::vector<std::string>& languages);

} // namespace platform::http
