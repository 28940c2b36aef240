/*
 * Looks up host names by sending DNS queries over one UDP session and matching each answer to its
 * query by the 16-bit message id. resolve() serializes the query on the caller's thread and posts
 * it to the queue, where add() gives it an id, starts its timeout and has sendNextRequest() write
 * the waiting queries one at a time. An answer, a failed write, the timeout and the destructor all
 * end a lookup through settle(), and the first of them wins because it takes the promise out of
 * the map. Callbacks hold the state weakly, so they do nothing once it is gone.
 */
#include "PacketTunnel_Tellun/network/UDPSessionDNSResolver.h"

#include "PacketTunnel_Tellun/dns/Message.h"
#include "platform/Random.h"
#include "platform/packets/IpPacket.h"

#include <deque>
#include <fmt/ranges.h>

namespace kestovane {

using platform::Bytes;
using platform::Error;
using platform::tunnel::UdpSession;
using Addresses = platform::Promise<std::vector<std::string>>;

/// All of it happens on the queue, which the session's callbacks only post to.
struct UDPSessionDNSResolver::State : std::enable_shared_from_this<State> {
    struct Request {
        std::uint16_t id;
        Bytes data;
    };

    State(const KRLogger& logger, platform::Clock& clock) : logger(logger), queue("UDPSessionDNSResolver", clock) {}

    const KRLogger logger;
    std::shared_ptr<UdpSession> session;
    // An entry stays from add() to settle(), also after its query was written, so an id that is
    // still awaited isn't given out twice.
    std::map<std::uint16_t, Addresses> requestQueue; // those that wait for their answer
    std::deque<Request> requests;                    // those that wait to be written
    // True from the call of write() until handleWritten() runs.
    bool sendInProgress = false;
    platform::Queue queue;

    void onQueue(std::function<void(State&)> body) {
        queue.async([weak = weak_from_this(), body = std::move(body)] {
            if (auto self = weak.lock()) body(*self);
        });
    }
    /// For the callbacks of the session.
    template <class... Arguments>
    auto posting(void (State::*step)(Arguments...)) {
        // `[=]` copies the arguments, because the references may be dangling by the time the queue
        // runs the step.
        return [weak = weak_from_this(), step](const Arguments&... arguments) {
            if (auto self = weak.lock()) self->onQueue([=](State& state) { (state.*step)(arguments...); });
        };
    }

    // Also takes the replacement from upgradeSession(): the new session needs handlers of its own,
    // while queries not yet written stay in `requests` and go out through it.
    void setupSession(std::shared_ptr<UdpSession> next) {
        session = std::move(next);
        session->setReadHandler(posting(&State::handleReadData));
        session->observeState(posting(&State::logState));
        session->observeBetterPath(posting(&State::upgradeSession));
        session->observeViable(posting(&State::handleViable));
    }

    void logState(UdpSession::State now) {
        logger.debug(fmt::format("NWUDPSession state: {}", static_cast<int>(now)));
        logger.debug(fmt::format("NWUDPSession isViable: {}", session->isViable()));
        logger.debug("NWUDPSession path: " + session->path());
        logger.debug(fmt::format("NWUDPSession hasBetterPath: {}", session->hasBetterPath()));
    }

    void upgradeSession(bool hasBetterPath) {
        if (hasBetterPath) setupSession(session->upgraded());
    }

    // Starts the queries that were added before the session was viable; from then on
    // handleWritten() keeps them going.
    void handleViable(bool isViable) {
        if (isViable) sendNextRequest();
    }

    void add(Bytes query, double timeout, const Addresses& result) {
        std::uint16_t id = 0;
        // Two open lookups with the same id couldn't be told apart when an answer comes, so it
        // draws again until the id is free.
        do {
            if (auto drawn = platform::fillRandom({reinterpret_cast<std::uint8_t*>(&id), sizeof id}); !drawn) {
                result.reject(drawn.error());
                return;
            }
        } while (requestQueue.contains(id));
        // A DNS message begins with its two-byte id, so this replaces the one that was serialized.
        platform::put16(query.data(), id);
        requestQueue.emplace(id, result);
        requests.push_back({id, std::move(query)});
        // The time runs from here, not from the write: with a timeout of 5 s and a session viable
        // after 3 s, 2 s remain for the answer.
        queue.after(platform::fromSeconds(timeout), [weak = weak_from_this(), id] {
            if (auto self = weak.lock()) self->settle(id, platform::fail(UDPSessionDNSResolverError::queryTimeout));
        });
        sendNextRequest();
    }

    void sendNextRequest() {
        if (!session->isViable() || sendInProgress || requests.empty()) return;
        Request request = std::move(requests.front());
        requests.pop_front();
        sendInProgress = true;
        session->write(std::move(request.data),
                       [weak = weak_from_this(), id = request.id](const platform::Result<>& written) {
                           if (auto self = weak.lock())
                               self->onQueue([id, written](State& state) { state.handleWritten(id, written); });
                       });
    }

    // The next query goes out even if this one failed. A failed one is settled at once instead of
    // waiting for its timeout; a written one stays open for its answer.
    void handleWritten(std::uint16_t id, const platform::Result<>& written) {
        sendInProgress = false;
        sendNextRequest();
        if (!written) settle(id, platform::fail(written.error()));
    }

    void handleReadData(Bytes data) {
        auto message = Message::deserialize(data);
        // What isn't a DNS message has no id to settle, so the lookup goes on waiting.
        if (!message) return;
        std::vector<std::string> descriptions, addresses;
        for (const ResourceRecord& record : message->answers) {
            descriptions.push_back(debugDescription(record));
            // Records of other types are just logged; an answer made up of those settles with an
            // empty list, not with an error.
            if (auto* host = std::get_if<HostRecord<IPv4>>(&record)) addresses.push_back(host->ip.presentation());
        }
        logger.debug(fmt::format("DNS answers: [{}]", fmt::join(descriptions, ", ")));
        settle(message->id, std::move(addresses));
    }

    void settle(std::uint16_t id, platform::Result<std::vector<std::string>> result) {
        // extract() removes the promise before settling it, so an id that nobody waits for is
        // ignored.
        if (auto request = requestQueue.extract(id)) request.mapped().settle(std::move(result));
    }
};

UDPSessionDNSResolver::UDPSessionDNSResolver(const std::string& usingDNS, const std::string& port,
                                             const OpenUdpSession& udpSession, const KRLogger& logger,
                                             platform::Clock& clock)
    : state_(std::make_shared<State>(logger, clock)) {
    logger.debug("init");
    // Posted before a resolve() can post anything, so add() finds `session` set.
    state_->onQueue([session = udpSession(usingDNS, port)](State& state) { state.setupSession(session); });
}

UDPSessionDNSResolver::~UDPSessionDNSResolver() {
    // sync() waits for the body, which is why it may hold a plain reference to the state.
    state_->queue.sync([&state = *state_] {
        state.session->cancel();
        // settle() removes the entry it is given, so begin() is another one each time and the loop
        // ends.
        while (!state.requestQueue.empty())
            state.settle(state.requestQueue.begin()->first, platform::fail(UDPSessionDNSResolverError::queryTimeout));
    });
}

Addresses UDPSessionDNSResolver::resolve(const std::string& hostname, double timeout) {
    // The id is left to add(), since just the queue knows which ones are free.
    Message query{.recursionDesired = true, .recursionAvailable = true, .questions = {{.name = hostname}}};
    auto data = query.serialize();
    if (!data) return Addresses::settled(platform::fail(UDPSessionDNSResolverError::errorSerializingDNSMessage));
    Addresses result(state_->queue.clock());
    state_->onQueue([data = std::move(*data), timeout, result](State& state) { state.add(data, timeout, result); });
    return result;
}

} // namespace kestovane
