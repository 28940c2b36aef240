/*
 * Turns typed words into the message for the running tunnel, with a table whose rows hold a name,
 * a pattern of arguments, a help text and the function that makes the message. parseAppCommand()
 * finds the row, checks the number of words against the pattern and then calls that function. The
 * functions index into their words without a check of their own and so depend on this order. What
 * they need beyond the words they get through `readInput`.
 */
#include "PacketTunnel_Tellun/program/AppCommands.h"

#include "coding/Json.h"
#include "platform/Dial.h"
#include "platform/Number.h"

#include <algorithm>
#include <fmt/format.h>

namespace kestovane {

using platform::fail;
using platform::Result;
using Words = std::vector<std::string>;
using Made = Result<TellunTunnelMessage>;

namespace {

template <class T>
Result<T> number(const std::string& text, const char* expected) {
    if (const auto value = platform::numberIn<T>(text)) return *value;
    return fail(fmt::format("\"{}\": expected {}", text, expected));
}

constexpr const char* categories = "the categories' mask, a whole number";

// For commands with an empty pattern: wordCounts("") gives 0 and 0, so further words are refused
// before this runs.
template <class Message>
Made plain(const Words&, const ReadInput&) {
    return Message{};
}

Made pause(const Words& words, const ReadInput&) {
    auto seconds = number<std::uint64_t>(words[0], "a number of seconds");
    if (!seconds) return fail(seconds.error());
    return command::Pause{*seconds};
}

// The JSON is decoded here, so text that doesn't fit is reported before anything goes to the
// tunnel.
Made setSession(const Words&, const ReadInput& readInput) {
    auto text = readInput("session as JSON (get-session prints it)", false);
    if (!text) return fail(text.error());
    auto session = coding::fromJson<VpnSessionInfo>(*text);
    if (!session) return fail(session.error());
    return command::SetVpnSessionInfo{std::move(*session)};
}

Made route(const Words& words, const ReadInput&) {
    // Each unit finds its own slot, so the order of the words doesn't matter, and a second unit of
    // the same sort replaces the first. Without words the settings go out untouched, which the
    // help calls "directly".
    command::SetDareSettings command;
    for (const std::string& word : words) {
        auto unit = DARESdnUnit::fromRawValue(word);
        if (!unit) return fail("expected the name of a unit");
        (isMultihop(unit) ? command.settings.multihopUnit : command.settings.dynamicIpUnit) = unit;
    }
    return command;
}

// The password comes from standard input and not from the words, because a process's arguments
// show up in process lists.
Made savePassword(const Words&, const ReadInput& readInput) {
    auto password = readInput("password", true);
    if (!password) return fail(password.error());
    return command::SavePasswordRef{*password};
}

Made enableBlocker(const Words& words, const ReadInput&) {
    auto mask = number<std::int64_t>(words[0], categories);
    if (!mask) return fail(mask.error());
    // An empty one takes the place of one that is kept.
    if (words.size() > 1 && !words[1].empty() && !platform::parseIPv4(words[1]))
        return fail(fmt::format("\"{}\": expected the filter's IPv4 address", words[1]));
    // Three cases stay apart: no second word gives nullopt, "" gives an empty string, and anything
    // else has passed as an IPv4 address above.
    return command::EnableWebContentBlocker{*mask, words.size() > 1 ? std::optional(words[1]) : std::nullopt};
}

Made updateBlocker(const Words& words, const ReadInput&) {
    auto mask = number<std::int64_t>(words[0], categories);
    if (!mask) return fail(mask.error());
    return command::UpdateWebContentBlockerCategories{*mask};
}

Made saveBlockerAccount(const Words& words, const ReadInput& readInput) {
    auto password = readInput("password", true);
    if (!password) return fail(password.error());
    return command::SaveWebContentBlockerCredentials{{words[0], *password}};
}

// The second column is a rule as well as help, since wordCounts() reads it: blanks separate words,
// "[" marks an optional one, "…" allows many, and what follows "<" isn't counted. Rewording it can
// change which input is accepted. The rows' order is also that of the list in the error message.
const AppCommand commands[] = {
    {"pause", "SECONDS", "traffic goes beside the tunnel, for 10 s at least; to change that, resume first", pause},
    {"resume", "", "end the pause now", plain<command::Resume>},
    {"get-status", "", "whether the VPN is paused", plain<command::GetStatus>},
    {"reconnect", "", "connect anew", plain<command::Reconnect>},
    {"get-session", "", "the session's record", plain<command::GetVpnSessionInfo>},
    {"complete-session", "", "the same, and the session is over", plain<command::CompleteVpnSessionInfo>},
    {"set-session", "< FILE", "replace the session's record", setSession},
    {"route", "[UNIT…]", "reroute an application's session, by country-rotator say; none: directly", route},
    {"save-password", "< FILE", "keep a password; prints its reference, for an application", savePassword},
    {"enable-blocker", "CATEGORIES [ADDRESS]",
     "block web content, from now on asking the filter at ADDRESS; at \"\": as deployment.conf says", enableBlocker},
    {"update-blocker", "CATEGORIES", "block other categories, when it is enabled", updateBlocker},
    {"disable-blocker", "", "block nothing any more", plain<command::DisableWebContentBlocker>},
    {"save-blocker-account", "NAME < FILE",
     "keep the filter account's password; prints its reference, for an application", saveBlockerAccount},
};

/// How many words a command takes: its arguments, without what comes from standard input.
std::pair<std::size_t, std::size_t> wordCounts(const std::string& arguments) {
    // Without a "<", find() gives npos and substr() keeps the whole text.
    const std::string words = arguments.substr(0, arguments.find('<'));
    const auto optional = static_cast<std::size_t>(std::count(words.begin(), words.end(), '['));
    std::size_t all = 0;
    // Counts the starts of words: a character that isn't a blank, at the beginning or after a
    // blank. "CATEGORIES [ADDRESS]" has two, one of them optional, which allows 1 to 2 words;
    // "NAME < FILE" allows exactly 1.
    for (std::size_t i = 0; i < words.size(); ++i) all += words[i] != ' ' && (i == 0 || words[i - 1] == ' ');
    // "[UNIT…]" is one word and optional, so it allows 0 to 100.
    return {all - optional, words.find("…") == std::string::npos ? all : 100};
}

} // namespace

// The array is static, so the span stays valid while the program runs.
std::span<const AppCommand> appCommands() { return commands; }

Made parseAppCommand(const Words& words, const ReadInput& readInput) {
    // With no words at all nothing matches, and the search ends in the same report as an unknown
    // name.
    auto found = std::find_if(std::begin(commands), std::end(commands),
                              [&](const AppCommand& command) { return !words.empty() && command.name == words[0]; });
    if (found == std::end(commands)) {
        std::string names;
        for (const AppCommand& command : commands) names += " " + command.name;
        return fail(fmt::format("{}; expected one of:{}",
                                words.empty() ? "no command" : "unknown command \"" + words[0] + "\"", names));
    }
    // `words` has at least one element here, or no row would have been found; begin() + 1 relies
    // on that.
    const Words arguments(words.begin() + 1, words.end());
    const auto [least, most] = wordCounts(found->arguments);
    if (arguments.size() < least || arguments.size() > most)
        return fail(fmt::format("expected: {} {}", found->name, found->arguments));
    auto message = found->make(arguments, readInput);
    if (!message) return fail(found->name, message.error());
    return message;
}

} // namespace kestovane
