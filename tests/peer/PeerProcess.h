#pragma once
// The program tellun-peer, started and steered by a test.

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <string>
#include <vector>

namespace peer {

class PeerProcess {
public:
    /// Waits until the server is ready. `arguments` are those of the program.
    static platform::Result<std::unique_ptr<PeerProcess>> start(const std::vector<std::string>& arguments);
    ~PeerProcess();

    /// What it said when it was ready: "ready ADDRESS selfheal PORT".
    const std::string& greeting() const { return greeting_; }
    /// Sends one line and returns the answer; empty when the server is gone.
    std::string command(const std::string& line);

private:
    PeerProcess() = default;
    std::string readLine();

    int process_ = -1;
    platform::Descriptor toServer_, fromServer_;
    std::string greeting_;
};

} // namespace peer
