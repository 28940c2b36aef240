#include "platform/host/ControlSocket.h"

#include "platform/Dial.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <list>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

namespace platform::host {

using namespace std::chrono_literals;

const Error ErrNoTunnel("no tunnel is running");
const Error ErrNotAllowed("only root and the user who runs the tunnel may control it");

namespace {

constexpr std::size_t largestBody = 1 << 20;
constexpr std::size_t mostClients = 32;
constexpr auto longestSilence = 10s; // within a message

Result<sockaddr_un> addressOf(const std::filesystem::path& path) {
    sockaddr_un address{AF_UNIX, ""};
    if (path.native().size() >= sizeof address.sun_path) return fail("path too long for a socket: " + path.string());
    std::memcpy(address.sun_path, path.c_str(), path.native().size());
    return address;
}

// Both directions: the kind, the body's size in network order, the body.

Result<> sendMessage(const Descriptor& socket, std::uint8_t kind, const Bytes& body, const Context& context) {
    const auto size = static_cast<std::uint32_t>(body.size());
    Bytes message{kind, std::uint8_t(size >> 24), std::uint8_t(size >> 16), std::uint8_t(size >> 8),
                  std::uint8_t(size)};
    message.insert(message.end(), body.begin(), body.end());
    return send(socket, message, context);
}

Result<> receiveAll(const Descriptor& socket, std::span<std::uint8_t> buffer, const Context& context) {
    while (!buffer.empty()) {
        auto count = receive(socket, buffer, context);
        if (!count) return fail(count.error());
        if (*count == 0) return fail(ErrNoTunnel);
        buffer = buffer.subspan(*count);
    }
    return {};
}

template <class Message>
Result<Message> receiveMessage(const Descriptor& socket, const Context& start) {
    std::uint8_t head[5];
    if (auto first = receiveAll(socket, {head, 1}, start); !first) return fail(first.error());
    const Context rest = start.withTimeout(longestSilence);
    if (auto size = receiveAll(socket, {head + 1, 4}, rest); !size) return fail(size.error());
    const std::size_t size =
        std::size_t(head[1]) << 24 | std::size_t(head[2]) << 16 | std::size_t(head[3]) << 8 | head[4];
    if (size > largestBody) return fail("message too long");
    if (head[0] > 2) return fail("unknown kind of message");
    Message message{static_cast<typename Message::Kind>(head[0]), Bytes(size)};
    if (auto body = receiveAll(socket, message.body, rest); !body) return fail(body.error());
    return message;
}

ControlReply refusal(std::string_view reason) {
    const ByteView text = bytesOf(reason);
    return {ControlReply::Kind::refused, Bytes(text.begin(), text.end())};
}

bool mayControl(const Descriptor& client) {
    ucred who{};
    socklen_t size = sizeof who;
    if (::getsockopt(client.get(), SOL_SOCKET, SO_PEERCRED, &who, &size) != 0) return false;
    return who.uid == 0 || who.uid == ::geteuid();
}

void serve(const Descriptor& client, const ControlServer::Handler& handler, const Context& context) {
    auto reply = [&](const ControlReply& reply) {
        return sendMessage(client, static_cast<std::uint8_t>(reply.kind), reply.body,
                           context.withTimeout(longestSilence));
    };
    if (!mayControl(client)) {
        reply(refusal(ErrNotAllowed.text()));
        return;
    }
    for (;;) {
        auto request = receiveMessage<ControlRequest>(client, context);
        if (!request) return;
        Promise<ControlReply> answer;
        handler(std::move(*request), [answer](ControlReply reply) { answer.resolve(std::move(reply)); });
        auto answered = answer.wait(context);
        if (!answered || !reply(*answered)) return;
    }
}

} // namespace

Result<std::unique_ptr<ControlServer>> ControlServer::start(const std::filesystem::path& path, Handler handler) {
    auto address = addressOf(path);
    if (!address) return fail(address.error());
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    ::unlink(path.c_str()); // left by a process that was killed
    const mode_t old = ::umask(0177);
    const int bound = ::bind(socket.get(), reinterpret_cast<sockaddr*>(&*address), sizeof *address);
    ::umask(old);
    if (bound != 0 || ::listen(socket.get(), 16) != 0) return fail(lastPosixError("open " + path.string()));
    return std::unique_ptr<ControlServer>(new ControlServer(path, std::move(handler), std::move(socket)));
}

ControlServer::ControlServer(std::filesystem::path path, Handler handler, Descriptor socket)
    : path_(std::move(path)), handler_(std::move(handler)), socket_(std::move(socket)),
      acceptor_("control socket", [this](const Context& context) { accept(context); }) {}

ControlServer::~ControlServer() { ::unlink(path_.c_str()); }

void ControlServer::accept(const Context& context) {
    std::list<Task<>> clients;
    pollfd events[] = {{socket_.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
    while (!context.done()) {
        if (::poll(events, 2, -1) < 0 && errno != EINTR) return;
        Descriptor client(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (!client) {
            // Without a free descriptor the client stays in the socket's queue, and `poll` would return at once.
            if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) context.sleep(100ms);
            continue;
        }
        clients.remove_if([](const Task<>& task) { return task.isFinished(); });
        if (clients.size() >= mostClients) continue;
        clients.emplace_back("control client", context,
                             [this, client = std::make_shared<Descriptor>(std::move(client))](const Context& context) {
                                 serve(*client, handler_, context);
                             });
    }
}

Result<std::optional<Bytes>> ask(const std::filesystem::path& path, const ControlRequest& request,
                                 const Context& context) {
    auto address = addressOf(path);
    if (!address) return fail(address.error());
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::connect(socket.get(), reinterpret_cast<sockaddr*>(&*address), sizeof *address) != 0) {
        if (errno == EACCES || errno == EPERM) return fail(ErrNotAllowed);
        if (errno == ENOENT || errno == ECONNREFUSED) return fail(ErrNoTunnel);
        return fail(lastPosixError("connect to " + path.string()));
    }
    ::fcntl(socket.get(), F_SETFL, O_NONBLOCK);
    // A refusal may come before the request has been read: then the sending fails, and the refusal is the reason.
    auto sent = sendMessage(socket, static_cast<std::uint8_t>(request.kind), request.body, context);
    auto reply = receiveMessage<ControlReply>(socket, context);
    if (!reply) {
        const Error& reason = sent ? reply.error() : sent.error();
        // The socket of a process that is being killed still accepts.
        return fail(reason.code() == ECONNRESET || reason.code() == EPIPE ? ErrNoTunnel : reason);
    }
    if (reply->kind == ControlReply::Kind::refused) return fail(std::string(textOf(reply->body)));
    if (reply->kind == ControlReply::Kind::nothing) return std::nullopt;
    return std::move(reply->body);
}

} // namespace platform::host
