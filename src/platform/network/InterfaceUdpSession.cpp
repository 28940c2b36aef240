#include "platform/network/InterfaceUdpSession.h"

#include "platform/Dial.h"
#include "platform/Number.h"
#include "platform/Queue.h"
#include "platform/network/InterfaceBinding.h"

#include <atomic>
#include <net/if.h>
#include <poll.h>
#include <sys/socket.h>

namespace platform {

using namespace std::chrono_literals;

namespace {

constexpr auto pauseBeforeAnotherTry = 100ms;

class InterfaceUdpSession final : public tunnel::UdpSession, public std::enable_shared_from_this<InterfaceUdpSession> {
public:
    InterfaceUdpSession(std::string interface, std::string host, std::string port)
        : interface_(std::move(interface)), host_(std::move(host)), port_(std::move(port)) {}

    void open() {
        onQueue([](InterfaceUdpSession& self) { self.connect(); });
    }

    State state() const override { return state_; }
    bool isViable() const override { return state_ == State::ready; }
    bool hasBetterPath() const override { return false; } // the interface is its only one
    std::string path() const override { return interface_; }

    void observeState(std::function<void(State)> observer) override {
        onQueue([observer = std::move(observer)](InterfaceUdpSession& self) {
            self.stateObserver_ = observer;
            observer(self.state_);
        });
    }
    void observeViable(std::function<void(bool)> observer) override {
        onQueue([observer = std::move(observer)](InterfaceUdpSession& self) {
            self.viableObserver_ = observer;
            observer(self.isViable());
        });
    }
    void observeBetterPath(std::function<void(bool)> observer) override {
        onQueue([observer = std::move(observer)](InterfaceUdpSession& self) { observer(self.hasBetterPath()); });
    }
    void setReadHandler(std::function<void(const Bytes&)> handler) override {
        onQueue([handler = std::move(handler)](InterfaceUdpSession& self) { self.readHandler_ = handler; });
    }

    void write(Bytes datagram, std::function<void(const Result<>&)> completion) override {
        onQueue([datagram = std::move(datagram), completion = std::move(completion)](InterfaceUdpSession& self) {
            completion(self.send(datagram));
        });
    }

    std::shared_ptr<UdpSession> upgraded() override { return openUdpSession(interface_, host_, port_); }

    void cancel() override {
        state_ = State::cancelled;
        queue_.stop();
    }

private:
    void onQueue(std::function<void(InterfaceUdpSession&)> body) {
        queue_.async([weak = weak_from_this(), body = std::move(body)] {
            if (auto self = weak.lock()) body(*self);
        });
    }

    void connect() {
        const auto port = numberIn<std::uint16_t>(port_);
        const auto address = SocketAddress::from(host_, port.value_or(0));
        if (!port || !address) return change(State::failed);

        auto socket = dialUdp(*address, {.control = [&](int descriptor) -> Result<> {
            const std::uint32_t index = ::if_nametoindex(interface_.c_str());
            if (!index) return fail(lastPosixError(interface_));
            return bindToInterface(descriptor, address->family(), index);
        }});
        if (!socket) {
            change(State::waiting);
            queue_.after(pauseBeforeAnotherTry, [weak = weak_from_this()] {
                if (auto self = weak.lock()) self->connect();
            });
            return;
        }
        socket_ = std::move(*socket);
        incoming_ = queue_.watch(socket_.get(), POLLIN, [weak = weak_from_this()](short) {
            if (auto self = weak.lock()) self->read();
        });
        change(State::ready);
    }

    void change(State next) {
        State expected = state_;
        // A cancelled session stays cancelled.
        if (expected == next || expected == State::cancelled || !state_.compare_exchange_strong(expected, next)) return;
        if (stateObserver_) stateObserver_(next);
        if (viableObserver_ && next == State::ready) viableObserver_(true);
    }

    Result<> send(ByteView datagram) {
        if (!socket_) return fail("the session is not viable");
        if (::send(socket_.get(), datagram.data(), datagram.size(), MSG_NOSIGNAL) < 0)
            return fail(lastPosixError("send"));
        return {};
    }

    void read() {
        Bytes buffer(65535);
        ssize_t size = ::recv(socket_.get(), buffer.data(), buffer.size(), 0);
        if (size < 0 || !readHandler_) return; // nobody may listen there yet
        buffer.resize(static_cast<std::size_t>(size));
        readHandler_(buffer);
    }

    const std::string interface_, host_, port_;
    std::atomic<State> state_ = State::preparing;

    // On the queue.
    std::function<void(State)> stateObserver_;
    std::function<void(bool)> viableObserver_;
    std::function<void(const Bytes&)> readHandler_;
    Descriptor socket_;
    Source incoming_; // released before the socket

    Queue queue_{"udp session"};
};

} // namespace

std::shared_ptr<tunnel::UdpSession> openUdpSession(const std::string& interface, const std::string& host,
                                                   const std::string& port) {
    auto session = std::make_shared<InterfaceUdpSession>(interface, host, port);
    session->open();
    return session;
}

} // namespace platform
