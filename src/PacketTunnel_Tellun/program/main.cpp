// The process entry: runs the tunnel, or talks to the one that runs.

#include "KRLog/DiagLog.h"
#include "PacketTunnel_Tellun/TellunTunnelProvider.h"
#include "PacketTunnel_Tellun/program/AppCommands.h"
#include "PacketTunnel_Tellun/program/MachineCheck.h"
#include "PacketTunnel_Tellun/program/ProfileFile.h"
#include "platform/Bundle.h"
#include "platform/Deployment.h"
#include "platform/host/Say.h"
#include "platform/host/Supervisor.h"

#include <fmt/format.h>
#include <iostream>
#include <iterator>
#include <termios.h>
#include <unistd.h>

using namespace kestovane;
using platform::host::ControlRequest;
using platform::host::Places;
using platform::host::Supervisor;
using platform::Result;
using Words = std::vector<std::string>;

namespace {

// Without a log directory this gives an empty text instead of failing.
std::string logFolder() { return DiagLog::shared()->tellunLogsDirectory().value_or("").lexically_normal(); }

void printHelp() {
    fmt::print("tellun-tunnel {}: a VPN tunnel for this machine; all of this needs root\n\n"
               "  tellun-tunnel connect PROFILE   connect, and stay until Ctrl-C\n"
               "  tellun-tunnel status            whom the running tunnel is connected to\n"
               "  tellun-tunnel stop              disconnect it, and tidy up after one that was killed\n"
               "  tellun-tunnel sleep | wake      tell it that the machine sleeps, or is awake again\n"
               "  tellun-tunnel check             what this machine offers a tunnel\n"
               "  tellun-tunnel send COMMAND      steer it:\n",
               platform::Bundle::main().info.at("CFBundleShortVersionString"));
    // Comes from the commands' own table, so a new row there shows up here without further work.
    for (const AppCommand& command : appCommands())
        fmt::print("      {:<36}{}\n", command.name + " " + command.arguments, command.help);
    // Doubled braces are how fmt prints single ones.
    fmt::print("\nA profile is a JSON file, readable by you alone; docs/installation.md explains its keys:\n"
               "  {{\"username\": \"alice\", \"password\": \"…\", \"providerConfiguration\":\n"
               "    {{\"server_hostname\": \"vpn.example\", \"server_timeout\": 10, \"worker_count\": 1}}}}\n"
               "Blocking web content needs an account with its filter, too:\n"
               "  \"webContentBlockerAccount\": {{\"username\": \"alice\", \"password\": \"…\"}}\n"
               "\nWhat a tunnel does, and why it fails, stands in its log: {}\n",
               logFolder());
}

// Gives the exit status 1, for something that failed; main() keeps 2 for a command line that is
// wrong.
int complain(const platform::Error& error) {
    platform::host::say(error.text());
    return 1;
}

/// Neither a busy thread nor a hung disk holds the end up for more than a second each.
void saveLog() {
    // The engine's last lines, which may tell why the tunnel ends, come over the main queue.
    const platform::Promise<> arrived;
    // Queued behind the lines that wait there already, so once it runs they have been handled. If
    // the wait times out, the flush below still happens; the lambda has its own copy of the
    // promise and may run later.
    platform::Queue::main().async([arrived] { arrived.resolve(); });
    (void)arrived.wait(platform::Context().withTimeout(std::chrono::seconds(1)));
    if (const auto log = DiagLog::shared()->tellunFileLog) log->flush();
}

int connect(const std::string& profileFile) {
    // With the defaults of a file that has a mistake, the tunnel would ask hosts that lead nowhere.
    auto deployment = platform::Deployment::installed();
    if (!deployment) return complain(deployment.error());
    // Done before the supervisor runs, so that the tunnel's code finds the installed deployment as
    // the current one.
    platform::Deployment::setCurrent(std::move(*deployment));
    auto file = ProfileFile::read(profileFile);
    if (!file) return complain(file.error());
    Supervisor supervisor(Places::ofTheSystem());
    // The profile is handed over as a function, so the passwords go into the keychain when the
    // supervisor asks for it and not before. The function refers to `file`, which lives until
    // run() has returned.
    const int status = supervisor.run({
        .isOnDemand = file->isOnDemand(),
        .profile = [&] { return file->install(); },
        .makeProvider = [](platform::tunnel::ProviderHost& host) { return TellunTunnelProvider::make(host); },
        .beforeEnd = saveLog,
    });
    // A failure before the start gets no such hint, as hasStarted() is false then.
    if (status != 0 && supervisor.hasStarted()) platform::host::say("the log tells more: " + logFolder());
    return status;
}

/// A secret that is typed is not shown.
Result<std::string> readInput(const std::string& prompt, bool isSecret) {
    const bool isTerminal = ::isatty(STDIN_FILENO);
    termios shown{};
    // The prompt appears just for a person at a terminal, and on stderr, so that redirected output
    // holds nothing but the tunnel's answer.
    if (isTerminal) fmt::print(stderr, "{}: ", prompt);
    // True only if tcgetattr() has filled `shown`, so there are settings to go back to whenever
    // the echo was turned off.
    const bool isHidden = isTerminal && isSecret && ::tcgetattr(STDIN_FILENO, &shown) == 0;
    if (isHidden) {
        termios hidden = shown;
        // Clears the echo and nothing else, so backspace and Enter work as usual.
        hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        ::tcsetattr(STDIN_FILENO, TCSANOW, &hidden);
    }
    std::string text;
    // A secret is one line, and getline() drops the line's end, so a password piped in from `echo`
    // doesn't gain a newline. Other input is read to its end, with all its lines.
    if (isSecret)
        std::getline(std::cin, text);
    else
        text.assign(std::istreambuf_iterator<char>(std::cin), {});
    // Comes before the returns below; otherwise the shell would be left with a terminal that shows
    // no typing.
    if (isHidden) {
        ::tcsetattr(STDIN_FILENO, TCSANOW, &shown);
        // The Enter that ended the secret wasn't shown either, so the cursor is still on the
        // prompt's line.
        fmt::print(stderr, "\n");
    }
    // End of input and an empty line look the same here, and both are refused.
    if (text.empty()) return platform::fail("expected the " + prompt + " on standard input");
    return text;
}

/// Prints what the running tunnel answers. `silence` is the error that an empty answer stands for, if it does.
int ask(ControlRequest::Kind kind, std::string_view text, const char* silence = nullptr) {
    const auto bytes = platform::bytesOf(text);
    auto reply = Supervisor::ask(Places::ofTheSystem(), {kind, {bytes.begin(), bytes.end()}});
    if (!reply) return complain(reply.error());
    // Two layers: the request itself may have failed, which is handled above, or it went through
    // and brought no answer, which is a success unless `silence` is given.
    if (!*reply) return silence ? complain(platform::Error(silence)) : 0;
    const std::string_view answer = platform::textOf(**reply);
    // An answer can itself be an error in JSON. It is tried first, so that it ends with status 1
    // instead of being printed like a result.
    if (const auto error = coding::fromJson<TellunTunnelMessageError>(answer))
        return complain(platform::Error(std::visit([](const auto& given) { return given.text; }, *error)));
    fmt::print("{}{}", answer, answer.ends_with('\n') ? "" : "\n");
    return 0;
}

int stop() {
    const auto stopped = Supervisor::stop(Places::ofTheSystem());
    return stopped ? 0 : complain(stopped.error());
}

int send(const Words& words) {
    auto message = parseAppCommand(words, readInput);
    if (!message) return complain(message.error());
    // These two commands print a reference when they succeed, so for them an empty answer means
    // that nothing was kept. For other commands silence is fine.
    const bool keepsSecret = std::holds_alternative<command::SavePasswordRef>(*message) ||
                             std::holds_alternative<command::SaveWebContentBlockerCredentials>(*message);
    return ask(ControlRequest::Kind::appMessage, coding::toJson(*message),
               keepsSecret ? "it could not be kept; the log tells why" : nullptr);
}

} // namespace

int main(int count, char** arguments) {
    const Words words(arguments + 1, arguments + count);
    // Without any words the help is shown, and the status is 0.
    const std::string command = words.empty() ? "--help" : words[0];
    // Before it fails for a file or a folder that is root's.
    if ((command == "connect" || command == "stop") && ::geteuid() != 0)
        return complain(platform::Error("this needs root"));
    if (command == "connect" && words.size() == 2) return connect(words[1]);
    // Reached with a missing profile or with too many words.
    if (command == "connect") {
        platform::host::say("expected: connect PROFILE; --help shows what stands in such a file");
        return 2;
    }
    // Stands before the test of the word count, since a command to the tunnel has words of its
    // own. A bare "send" passes on an empty list, and parseAppCommand() answers with the names it
    // knows.
    if (command == "send") return send({words.begin() + 1, words.end()});
    // With a word too many, as in "stop now", none of these runs and the complaint at the end
    // follows.
    if (words.size() <= 1) {
        if (command == "check") return checkMachine() ? 0 : 1;
        if (command == "stop") return stop();
        // The word itself is what is sent to the running tunnel.
        for (const char* known : {"status", "sleep", "wake"})
            if (command == known) return ask(ControlRequest::Kind::command, command);
        if (command == "--help" || command == "-h" || command == "help") {
            printHelp();
            return 0;
        }
    }
    platform::host::say(fmt::format("that is no command: {}; --help lists them", fmt::join(words, " ")));
    return 2;
}
