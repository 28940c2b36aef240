#pragma once
// The application's commands to the running tunnel, as a person types them.

#include "KRVPNTellunShared/TellunTunnelMessage.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace kestovane {

/// What a command takes from standard input: a secret, or a longer text.
using ReadInput = std::function<platform::Result<std::string>(const std::string& prompt, bool isSecret)>;

struct AppCommand {
    std::string name;
    std::string arguments; // "SECONDS [NAME]"
    std::string help;
    std::function<platform::Result<TellunTunnelMessage>(const std::vector<std::string>&, const ReadInput&)> make;
};

std::span<const AppCommand> appCommands();

/// From the words after "send". A mistake is answered with what was expected.
platform::Result<TellunTunnelMessage> parseAppCommand(const std::vector<std::string>& words,
                                                      const ReadInput& readInput);

} // namespace kestovane
