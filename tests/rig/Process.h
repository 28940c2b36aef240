#pragma once

#include "rig/Network.h"

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>

namespace rig {

/// Asks again until it holds; false after `limit`.
bool eventually(const std::function<bool()>& holds, std::chrono::seconds limit = std::chrono::seconds(10));

/// A program that runs on a host, its output in a file. Killed with this object.
class Process {
public:
    /// `environment` goes on top of the test's own. Standard input is empty.
    Process(const Host& host, const std::filesystem::path& program, std::vector<std::string> arguments,
            const std::map<std::string, std::string>& environment, const std::filesystem::path& outputFile);
    ~Process();

    pid_t id() const { return id_; }
    void kill(int signal) const;
    bool hasEnded() const;
    /// Returns the exit status, or 128 + the signal.
    int wait();
    /// Standard output and errors so far.
    std::string output() const;
    /// Waits for this text, or the end.
    bool prints(const std::string& text, std::chrono::seconds limit = std::chrono::seconds(20)) const;

private:
    const std::filesystem::path outputFile_;
    pid_t id_ = 0;
    std::optional<int> status_;
};

} // namespace rig
