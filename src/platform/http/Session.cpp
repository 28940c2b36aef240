/*
 * Sends requests through a transport, with adapters, default headers, redirects and retries around
 * it. `send` ties the request's context to a stop source shared by the session, then repeats
 * `attempt`, which prepares its own copy of the request and passes it to `follow`. Failures are
 * sorted into kinds of `ClientError` by their cause. `start` runs the same path in the background
 * and settles a promise.
 */
#include "platform/http/Session.h"

#include "platform/Background.h"
#include "platform/Bundle.h"
#include "platform/Descriptor.h"

#include <curl/curl.h>
#include <netinet/in.h>

namespace platform::http {

using Kind = ClientError::Kind;

// Compares only the member that matters for the kind. Kinds without a case here compare unequal,
// even to themselves.
bool operator==(const ClientError& a, const ClientError& b) {
    if (a.kind != b.kind) return false;
    switch (a.kind) {
    case Kind::explicitlyCancelled: return true;
    case Kind::responseValidationFailed: return a.status == b.status;
    case Kind::responseSerializationFailed: return a.reason == b.reason;
    default: return false;
    }
}

namespace {

constexpr int maxRedirects = 10;
constexpr std::size_t maxAnswer = 32 << 20;

Error failed(Kind kind, const Error& cause) { return Error::with(ClientError{kind, 0, {}}, cause.text(), {cause}); }

/// Whether packets would find a way out. Sends nothing.
bool hasRoute() {
    const Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in anywhere{.sin_family = AF_INET, .sin_port = htons(9), .sin_addr = {htonl(0xC0000201)}, .sin_zero = {}};
    // On a datagram socket, connect only has the kernel choose a route, and fails when there is
    // none.
    return ::connect(socket.get(), reinterpret_cast<sockaddr*>(&anywhere), sizeof anywhere) == 0;
}

// A passed deadline ends the context too, but does not count as a cancellation.
bool isCancelled(const Context& context) {
    const auto ended = context.error();
    return ended && !ended->is(ErrDeadlineExceeded);
}

Kind kindOf(const Error& error, const Context& context) {
    // Comes first because a cancellation makes the transport fail as well, and that error would
    // otherwise be sorted by its code.
    if (isCancelled(context)) return Kind::explicitlyCancelled;
    if (error.domain() == "posix" &&
        (error.code() == ENETUNREACH || error.code() == EHOSTUNREACH || error.code() == ENETDOWN))
        return Kind::notConnected;
    if (error.is(posixError(ENETRESET))) return Kind::connectionLost; // the machine has another network now
    if (error.domain() != "curl") return Kind::taskFailed;
    switch (error.code()) {
    // A failed lookup may mean a wrong name or no network; the route decides which.
    case CURLE_COULDNT_RESOLVE_HOST: return hasRoute() ? Kind::taskFailed : Kind::notConnected;
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_GOT_NOTHING:
    case CURLE_PARTIAL_FILE:
    case CURLE_HTTP2:
    case CURLE_HTTP2_STREAM: return Kind::connectionLost;
    default: return Kind::taskFailed;
    }
}

/// Where `reference`, which may be relative, leads from `base`.
Result<Url> resolve(const Url& base, const std::string& reference) {
    const std::unique_ptr<CURLU, void (*)(CURLU*)> url(curl_url(), curl_url_cleanup);
    char* text = nullptr;
    // A handle that already holds a URL resolves a relative one against it: from "/x/y", the
    // reference "z" leads to "/x/z".
    if (curl_url_set(url.get(), CURLUPART_URL, base.text().c_str(), 0) != CURLUE_OK ||
        curl_url_set(url.get(), CURLUPART_URL, reference.c_str(), 0) != CURLUE_OK ||
        curl_url_get(url.get(), CURLUPART_URL, &text, 0) != CURLUE_OK)
        return fail("invalid redirect");
    const std::unique_ptr<char, void (*)(void*)> owned(text, curl_free);
    return Url::parse(text);
}

} // namespace

// MARK: one request

Result<Response> Session::send(Request request) const {
    request.context = state_->contextFor(request.context);
    return state_->send(request);
}

Context Session::State::contextFor(const Context& context) {
    // `cancelAll` swaps `all` under the same mutex, so a request gets the token of either the old
    // source or the new one.
    std::lock_guard guard(mutex);
    return context.withStop(all.get_token());
}

Result<Response> Session::State::send(const Request& request) const {
    for (int attempts = 1;; ++attempts) {
        Result<Response> response = attempt(request);
        // This context lacks the time-out that `attempt` adds to its copy, so an attempt that ran
        // out of time can still be retried, while a cancelled request cannot.
        if (response || request.context.done()) return response;
        std::optional<Duration> delay;
        for (const Retrier& retrier : settings.retriers)
            if (!delay) delay = retrier(request, response.error(), attempts);
        if (!delay) return response;
        if (!request.context.sleep(*delay))
            return fail(failed(kindOf(*request.context.error(), request.context), *request.context.error()));
    }
}

Result<Response> Session::State::attempt(Request request) const {
    // Set anew for each attempt; it covers the adapters and all redirects, but not the wait
    // between attempts.
    request.context = request.context.withTimeout(settings.timeout);
    for (const Adapter& adapt : settings.adapters) {
        if (auto adapted = adapt(request); !adapted) {
            // An adapter's own `ClientError` keeps its kind instead of being wrapped in another.
            if (adapted.error().as<ClientError>()) return fail(adapted.error());
            const Kind kind = isCancelled(request.context) ? Kind::explicitlyCancelled : Kind::adaptationFailed;
            return fail(failed(kind, adapted.error()));
        }
    }
    // Runs after the adapters, so a header that one of them or the caller has set takes
    // precedence.
    for (const auto& [name, value] : settings.defaultHeaders)
        if (!request.headers.contains(name)) request.headers.add(name, value);
    request.decode = true;
    request.maxBodySize = maxAnswer;
    Result<Response> response = follow(request);
    if (!response) return fail(failed(kindOf(response.error(), request.context), response.error()));
    return response;
}

// MARK: redirects

Result<Response> Session::State::follow(Request request) const {
    for (int redirects = 0;; ++redirects) {
        Result<Response> response = settings.transport->roundTrip(request);
        // At most 11 requests go out: the first and ten redirects. The last response is returned
        // as it is, even if it redirects again.
        if (!response || redirects == maxRedirects || !redirect(request, *response)) return response;
    }
}

/// Turns the request into the one that the response asks for; false when the response is the last word.
bool Session::State::redirect(Request& request, const Response& response) const {
    const int status = response.status;
    if (status != 301 && status != 302 && status != 303 && status != 307 && status != 308) return false;
    const std::string location = response.headers.get("Location");
    if (location.empty()) return false;
    const Result<Url> target = resolve(request.url, location);
    if (!target || target->scheme != "https") return false;

    // 303 turns any method into GET, 301 and 302 only POST; 307 and 308 keep method and body.
    if (status == 303 || (status < 303 && request.method == "POST")) {
        request.method = "GET";
        request.body.reset();
        request.headers.remove("Content-Type");
    }
    if (target->host != request.url.host) {
        // A POST answered with 302 has lost its body by now and may change hosts; one answered
        // with 307 still has it, so the redirect itself becomes the result.
        if (request.body) return false;
        // Headers set for the first host, such as credentials, must not reach another one.
        request.headers = settings.defaultHeaders;
        request.host.clear();
    }
    // Comes last, since the host comparison needs the old URL.
    request.url = *target;
    return true;
}

// MARK: many requests

Promise<Response> Session::start(Request request) const {
    const Promise<Response> promise(request.context.clock());
    // Done before the task starts, so a `cancelAll` right after `start` reaches a request still
    // waiting to run.
    request.context = state_->contextFor(request.context);
    const Result<> started = contained([&] {
        runInBackground("HTTP session", AtExit::abandon, [=, state = state_](const Context& process) {
            Request last = request;
            last.context = request.context.withStop(process.token());
            promise.settle(state->send(last));
        });
    });
    if (!started) promise.reject(failed(Kind::taskFailed, started.error()));
    return promise;
}

void Session::cancelAll() const {
    std::stop_source ended;
    {
        std::lock_guard guard(state_->mutex);
        std::swap(ended, state_->all);
    }
    // Stop callbacks run inside this call, so the mutex is released first; one that needed it
    // would otherwise deadlock. Later requests already use the fresh source.
    ended.request_stop();
}

// MARK: headers

Headers defaultHeaders(const std::vector<std::string>& languages) {
    auto ranked = [](const std::vector<std::string>& values) {
        std::string list;
        // Weights fall by a tenth, as in "br;q=1.0, gzip;q=0.9, deflate;q=0.8"; the list stops at
        // six values, the last with 0.5.
        for (std::size_t i = 0; i < values.size() && i < 6; ++i)
            list += (i ? ", " : "") + values[i] + ";q=" + (i ? "0." + std::to_string(10 - i) : "1.0");
        return list;
    };
    const auto& info = Bundle::main().info;
    auto value = [&](const std::string& key, const std::string& otherwise) {
        auto found = info.find(key);
        return found == info.end() ? otherwise : found->second;
    };
    return {{"Accept-Encoding", ranked({"br", "gzip", "deflate"})},
            {"Accept-Language", ranked(languages)},
            {"User-Agent", value("CFBundleName", "tellun") + "/" + value("CFBundleShortVersionString", "1") +
                               " (Linux) libcurl/" + curl_version_info(CURLVERSION_NOW)->version}};
}

} // namespace platform::http
