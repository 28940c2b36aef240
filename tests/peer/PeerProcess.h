#pragma once
// The program tellun-peer, started and steered by a test.

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <string>
#include <vector>

namespace peer {

class PeerProcess {
public:
    /// Waits until the server is ready. `arguments` are those of the program; without an address among them it takes
    /// one of the loopback network that no other test has.
    static platform::Result<std::unique_ptr<PeerProcess>> start(const std::vector<std::string>& arguments = {});
    ~PeerProcess();

    const std::string& address() const { return address_; }
    std::uint16_t selfHealingPort() const { return selfHealingPort_; }
    /// Sends one line and returns the answer; empty when the server is gone.
    std::string command(const std::string& line);

private:
    PeerProcess() = default;
    std::string readLine();

    int process_ = -1;
    platform::Descriptor toServer_, fromServer_;
    std::string address_;
    std::uint16_t selfHealingPort_ = 0;
};

} // namespace peer
