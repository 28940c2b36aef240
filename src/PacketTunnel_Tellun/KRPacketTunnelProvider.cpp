/*
 * Writes a log line for each tunnel event: start, stop, app message, sleep, wake and cancellation.
 * The base provider is called just for waking and cancelling, each time after the line is logged.
 * The completion handlers of the other events are left unnamed and are not called here, so a
 * derived class has to call them itself.
 */
#include "PacketTunnel_Tellun/KRPacketTunnelProvider.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TunnelLogger.h"

#include <algorithm>
#include <fmt/format.h>

namespace kestovane {

std::string stopReasonText(int reason) {
    // In the order of `StopReason`.
    static constexpr const char* texts[] = {
        "None",
        "User initiated",
        "Provider failed",
        "No network available",
        "Uncoverable network change",
        "Provider was disabled",
        "Authentication canceled",
        "Configuration failed",
        "Idle timeout",
        "Configuration was disabled",
        "Configuration was removed",
        "Superceded",
        "User logout",
        "User switch",
        "Connection failed",
        "Sleep",
        "Application update",
        "Internal error",
    };
    // The table has 18 texts, for 0 to 17: 17 gives "Internal error", while 18 or -1 would read
    // outside the array and so goes on to the text with the bare number.
    if (reason >= 0 && reason < static_cast<int>(std::size(texts))) return texts[reason];
    const std::string text = fmt::format("Unknown NEProviderStopReason: {}", reason);
    tunnelLogger().warning(text);
    return text;
}

void KRPacketTunnelProvider::startTunnel(const std::optional<platform::tunnel::StartOptions>& options,
                                         platform::tunnel::Completion) {
    const platform::tunnel::StartOptions given = options.value_or(platform::tunnel::StartOptions());
    // One key without the prefix is enough for the source to be logged as the OS. The result only
    // chooses a word for the log line.
    const bool isApplication =
        std::ranges::all_of(given, [](const auto& option) { return option.first.starts_with("vanto_"); });
    logTunnel("Starting tunnel. Got {} options. Source: {}.", given.size(), isApplication ? "application" : "OS");
}

void KRPacketTunnelProvider::stopTunnel(int reason, std::function<void()>) {
    logTunnel("Stopping tunnel due to the reason: {}.", stopReasonText(reason));
}

void KRPacketTunnelProvider::handleAppMessage(const platform::Bytes&,
                                              std::function<void(std::optional<platform::Bytes>)>) {
    // Only the arrival is noted; the message's bytes stay out of the log.
    tunnelLogger().verbose("Did receive a message from the app.");
}

void KRPacketTunnelProvider::sleep(std::function<void()>) { logTunnel("System going to sleep"); }

void KRPacketTunnelProvider::wake() {
    logTunnel("System woke up");
    PacketTunnelProvider::wake();
}

void KRPacketTunnelProvider::cancelTunnelWithError(const std::optional<platform::Error>& error) {
    // The one line of two parts: logTunnelError would write its line break as text.
    DiagLog::shared()->logTunnelEvent("Canceling tunnel due to the error:\n\t" +
                                          (error ? coding::printable(error->text()) : "Unknown error"),
                                      DiagLogFlag::error);
    PacketTunnelProvider::cancelTunnelWithError(error);
}

} // namespace kestovane
