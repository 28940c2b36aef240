#pragma once
// A plaintext gRPC connection that stays on one network interface and is made anew whenever it is lost. The library's
// own channels can do neither, so this one dials by itself and hands each socket to the library.

#include "platform/Descriptor.h"
#include "platform/Task.h"

namespace grpc {
class Channel;
namespace experimental {
class ClientInterceptorFactoryInterface;
}
} // namespace grpc

namespace kestovane {

enum class ConnectivityState { idle, connecting, ready, transientFailure, shutdown };
std::string description(ConnectivityState state);

class GrpcConnection {
public:
    using Interceptors = std::vector<std::unique_ptr<grpc::experimental::ClientInterceptorFactoryInterface>>;
    struct Options {
        std::string host; // an IPv4 address
        std::uint16_t port = 0;
        std::optional<std::string> bindToInterface;
        std::function<void(const std::string& line)> log = [](const std::string&) {};
        /// What looks at every call; asked anew for each connection.
        std::function<Interceptors()> interceptors = {};
    };
    explicit GrpcConnection(Options options);
    /// Ends all calls under way.
    ~GrpcConnection();

    /// Waits while the connection is being made; fails when it can't be made now, as a call on it would.
    platform::Result<std::shared_ptr<grpc::Channel>> channel(const platform::Context& context);

private:
    void run(const platform::Context& context);
    platform::Result<> connect(const platform::Context& context);
    void waitForLoss(const platform::Context& context);
    void moveTo(ConnectivityState state);

    const Options options_;
    std::mutex mutex_; // of the three below
    std::condition_variable changed_;
    ConnectivityState state_ = ConnectivityState::idle;
    std::shared_ptr<grpc::Channel> channel_;
    platform::Descriptor socket_; // our hand on the library's socket
    platform::Task<> thread_;     // last: it ends first
};

} // namespace kestovane
