/*
 * Turns commands and errors into text by visiting their variants, so a new alternative is covered
 * without a change unless it needs wording of its own.
 */
#include "KRVPNTellunShared/TellunTunnelMessage.h"

#include <fmt/format.h>

namespace kestovane {

std::string description(const TellunTunnelMessage& message) {
    return std::visit(
        []<class C>(const C& c) -> std::string {
            // Only commands with a branch here show their fields. The last branch gives the bare
            // name, which keeps the password of `SavePasswordRef` out of the log; a new command
            // stays silent about its fields too.
            if constexpr (std::is_same_v<C, command::Pause>)
                return fmt::format("pause({}s)", c.seconds);
            else if constexpr (std::is_same_v<C, command::EnableWebContentBlocker>)
                return fmt::format("enableWebContentBlocker({}, filterApiAddress: {})", c.categories,
                                   c.filterApiAddress.value_or("nil"));
            else if constexpr (std::is_same_v<C, command::UpdateWebContentBlockerCategories>)
                return fmt::format("updateWebContentBlockerCategories({})", c.categories);
            else
                return std::string(C::codingCase);
        },
        message);
}

std::string shortDescription(const TellunTunnelMessageError& error) {
    return std::visit([]<class C>(const C&) { return std::string(C::codingCase); }, error);
}

// Reads like "TellunTunnelMessageError.commandFailure: " and then the text. Each alternative of
// the variant must have a `text` member for this to compile.
std::string localizedDescription(const TellunTunnelMessageError& error) {
    return "TellunTunnelMessageError." + shortDescription(error) + ": " +
           std::visit([](const auto& given) { return given.text; }, error);
}

} // namespace kestovane
