#pragma once
// The way from other programs of this machine to the running tunnel: a Unix socket that only root and the tunnel's own
// user may use.

#include "platform/Bytes.h"
#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

namespace platform::host {

struct ControlRequest {
    enum class Kind : std::uint8_t {
        appMessage,        // for the tunnel extension; its reply comes back
        silentAppMessage,  // nobody waits for a reply: it only says that the message has arrived
        command,           // for the host: a word
    };
    Kind kind = Kind::command;
    Bytes body;
};

struct ControlReply {
    enum class Kind : std::uint8_t {
        data,
        nothing, // carried out, without data
        refused, // with the reason as text
    };
    Kind kind = Kind::nothing;
    Bytes body;
};

/// Serves several clients at once, each on a thread of its own.
class ControlServer {
public:
    /// Called on a client's thread; `answer` once, from any thread.
    using Handler = std::function<void(ControlRequest, std::function<void(ControlReply)> answer)>;

    static Result<std::unique_ptr<ControlServer>> start(const std::filesystem::path& path, Handler handler);
    /// Ends the clients' connections and removes the socket.
    ~ControlServer();

private:
    ControlServer(std::filesystem::path path, Handler handler, Descriptor socket);
    void accept(const Context&);

    const std::filesystem::path path_;
    const Handler handler_;
    const Descriptor socket_;
    Task<> acceptor_;
};

extern const Error ErrNoTunnel;
extern const Error ErrNotAllowed;

/// Sends a request to the running tunnel and waits for its answer. A refusal is an error.
Result<std::optional<Bytes>> ask(const std::filesystem::path& path, const ControlRequest& request,
                                 const Context& context = Context());

} // namespace platform::host
