#pragma once

#include "rig/Network.h"

#include <functional>
#include <memory>

/// A process on one of the hosts, killed with the object.
class Process {
public:
    /// `body` returns when the process is ready; what it returned is held until the end.
    Process(const rig::Host&, const std::function<std::shared_ptr<void>()>& body);
    /// Another program; it may not be ready yet.
    Process(const rig::Host&, const std::string& program, const std::vector<std::string>& arguments);
    ~Process();
    Process(const Process&) = delete;

    pid_t id() const { return id_; }

private:
    pid_t id_ = -1;
};

using Processes = std::vector<std::unique_ptr<Process>>;
