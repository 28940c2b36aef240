/*
 * Starts a program inside a host, collects its output in a file and follows it until it ends. The
 * constructor spawns it from a thread of the host, so that it inherits the namespaces. The exit
 * status is fetched once and kept in status_, which also tells the other methods that the process
 * id is no longer theirs to use. Waiting for output means reading the file again and again until
 * the text is there, the program has ended or time is up.
 */
#include "rig/Process.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <spawn.h>
#include <sstream>
#include <stdexcept>
#include <sys/wait.h>
#include <thread>

namespace rig {

using namespace std::chrono_literals;

bool eventually(const std::function<bool()>& holds, std::chrono::seconds limit) {
    // The condition is tried before the clock is looked at, so it gets at least one chance even
    // with a limit of zero.
    for (const auto end = std::chrono::steady_clock::now() + limit; !holds(); std::this_thread::sleep_for(10ms))
        if (std::chrono::steady_clock::now() > end) return false;
    return true;
}

Process::Process(const Host& host, const std::filesystem::path& program, std::vector<std::string> arguments,
                 const std::map<std::string, std::string>& environment, const std::filesystem::path& outputFile)
    : outputFile_(outputFile) {
    // A program that ends at once leaves threads that nobody has joined: no finding for the thread sanitizer.
    const char* sanitizer = std::getenv("TSAN_OPTIONS");
    std::vector<std::string> variables = {"TSAN_OPTIONS=report_thread_leaks=0:" +
                                          std::string(sanitizer ? sanitizer : "")};
    for (const auto& [name, value] : environment) variables.push_back(name + "=" + value);
    // The rest of the environment is inherited, except for names that are set already, so that no
    // variable occurs twice and the given values win.
    for (char** variable = environ; *variable; ++variable)
        if (const std::string name(*variable, std::strcspn(*variable, "="));
            name != "TSAN_OPTIONS" && !environment.contains(name))
            variables.push_back(*variable);
    arguments.insert(arguments.begin(), program.filename());
    // The pointers lead into the strings themselves, hence the reference: a copy would be gone
    // before the spawn. The null pointer ends the list, as exec expects.
    auto pointersTo = [](std::vector<std::string>& texts) {
        std::vector<char*> pointers;
        for (std::string& text : texts) pointers.push_back(text.data());
        pointers.push_back(nullptr);
        return pointers;
    };
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 0, "/dev/null", O_RDONLY, 0);
    // Errors share this descriptor, so both streams end up in one file in the order they were
    // written.
    posix_spawn_file_actions_addopen(&actions, 1, outputFile.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND, 0600);
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    // In a group of its own: Ctrl-C at the terminal is for whoever started this.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
    const int status = host.run([&] {
        return ::posix_spawn(&id_, program.c_str(), &actions, &attributes, pointersTo(arguments).data(),
                             pointersTo(variables).data());
    });
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    // posix_spawn returns its error instead of setting errno. As the constructor throws, no
    // destructor will try to kill a process that never was.
    if (status != 0) throw std::runtime_error("can't run " + program.string());
}

Process::~Process() {
    // Once waited for, the id may belong to another process, which must not be killed.
    if (status_) return;
    kill(SIGKILL);
    wait();
}

void Process::kill(int signal) const { ::kill(id_, signal); }

bool Process::hasEnded() const {
    siginfo_t ended{};
    // WNOWAIT leaves the ended process to be collected by wait(), and si_pid stays 0 while it is
    // still running.
    return status_ ||
           (::waitid(P_PID, static_cast<id_t>(id_), &ended, WEXITED | WNOHANG | WNOWAIT) == 0 && ended.si_pid);
}

int Process::wait() {
    if (!status_) {
        int status = 0;
        ::waitpid(id_, &status, 0);
        // Death by a signal is reported the way shells do it: SIGKILL, which is 9, gives 137.
        status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    return *status_;
}

std::string Process::output() const {
    std::ostringstream text;
    text << std::ifstream(outputFile_).rdbuf();
    return text.str();
}

bool Process::prints(const std::string& text, std::chrono::seconds limit) const {
    const auto hasPrinted = [&] { return output().find(text) != std::string::npos; };
    eventually([&] { return hasEnded() || hasPrinted(); }, limit);
    // Looks once more, as the program may have printed the text just before it ended.
    return hasPrinted();
}

} // namespace rig
