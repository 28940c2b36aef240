#pragma once
// The commands that the application sends to the running tunnel, and the replies that belong to them, as JSON:
// {"pause":{"seconds":300}}. Those that it shares with the product's other tunnels stand in `TunnelProviderMessage.h`.

#include "KRModels/connection/TunnelProviderMessage.h"
#include "KRModels/connection/VpnSessionInfo.h"

namespace kestovane {

namespace command {

struct Pause {
    std::uint64_t seconds = 0;
    CODING_CASE(Pause, "pause", seconds)
};
struct Resume {
    CODING_CASE(Resume, "resume")
};
struct GetStatus {
    CODING_CASE(GetStatus, "getStatus")
};
struct Reconnect {
    CODING_CASE(Reconnect, "reconnect")
};
/// The tunnel adds to the record what happens from then on: send it as soon as the tunnel takes messages, or the first
/// connection will be missing there.
struct SetVpnSessionInfo {
    VpnSessionInfo session;
    CODING_CASE_KEYS(SetVpnSessionInfo, "setVpnSessionInfo", (session, "_0"))
};
struct SetDareSettings {
    DARESettings settings;
    CODING_CASE_KEYS(SetDareSettings, "dareSettings", (settings, "_0"))
};
struct SavePasswordRef {
    std::string password;
    CODING_CASE(SavePasswordRef, "savePasswordRef", password)
};

} // namespace command

// The replies:
//     Pause, Resume, GetStatus, Reconnect          TellunTunnelVPNStatusResponse
//     GetVpnSessionInfo, CompleteVpnSessionInfo    VpnSessionInfo, or null when the tunnel has none
//     SavePasswordRef                              PasswordRefResponse; none when it can't be kept
//     SaveWebContentBlockerCredentials             WebContentBlockerAccountRefResponse; none when they can't be kept
// All others have none. Any may fail with a TellunTunnelMessageError.
using TellunTunnelMessage =
    std::variant<command::Pause, command::Resume, command::GetStatus, command::Reconnect, command::SetVpnSessionInfo,
                 command::GetVpnSessionInfo, command::CompleteVpnSessionInfo, command::SetDareSettings,
                 command::SavePasswordRef, command::EnableWebContentBlocker, command::DisableWebContentBlocker,
                 command::UpdateWebContentBlockerCategories, command::SaveWebContentBlockerCredentials>;

/// For the log: "pause(300s)", "savePasswordRef". Never shows a secret.
std::string description(const TellunTunnelMessage& message);

struct TellunTunnelVPNStatusResponse {
    bool isPaused = false;
    CODING_RECORD(TellunTunnelVPNStatusResponse, isPaused)
};

/// The answer to a message that could not be read.
struct MessageDecodingError {
    std::string text;
    CODING_CASE_KEYS(MessageDecodingError, "messageDecodingError", (text, "_0"))
};
/// The answer to a command that could not be carried out.
struct CommandFailure {
    std::string text; // for the user to read
    CODING_CASE_KEYS(CommandFailure, "commandFailure", (text, "_0"))
};
using TellunTunnelMessageError = std::variant<MessageDecodingError, CommandFailure>;
std::string shortDescription(const TellunTunnelMessageError& error);
std::string localizedDescription(const TellunTunnelMessageError& error);

} // namespace kestovane
