/*
 * Forks one child per object and keeps its id, which the destructor uses to kill and reap it. The
 * first constructor runs a function within the host and waits on a pipe for the sign that it is
 * ready. The second turns the child into another program and returns without waiting.
 */
#include "Process.h"

#include <csignal>
#include <fcntl.h>
#include <sched.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

Process::Process(const rig::Host& host, const std::function<std::shared_ptr<void>()>& body) {
    int ready[2];
    if (::pipe(ready) != 0 || (id_ = ::fork()) < 0) throw std::runtime_error("can't start a process");
    if (id_ == 0) {
        ::close(ready[0]);
        host.run([&] {
            const auto held = body();
            if (::write(ready[1], "", 1) != 1) ::_exit(1);
            while (true) ::pause();
        });
    }
    ::close(ready[1]);
    char byte;
    // The parent's writing end is closed by now, so a child that dies early yields 0 bytes here
    // instead of an endless wait.
    const bool isReady = ::read(ready[0], &byte, 1) == 1;
    ::close(ready[0]);
    if (!isReady) throw std::runtime_error("a process did not get ready");
}

Process::Process(const rig::Host& host, const std::string& program, const std::vector<std::string>& arguments) {
    std::vector<char*> texts{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) texts.push_back(const_cast<char*>(argument.c_str()));
    texts.push_back(nullptr);
    if ((id_ = ::fork()) < 0) throw std::runtime_error("can't start " + program);
    if (id_ == 0) {
        const int nowhere = ::open("/dev/null", O_RDWR);
        ::dup2(nowhere, STDOUT_FILENO);
        ::dup2(nowhere, STDERR_FILENO);
        // Only the child changes its namespace.
        if (::setns(host.descriptor(), CLONE_NEWNET) == 0) ::execv(program.c_str(), texts.data());
        ::_exit(127);
    }
}

Process::~Process() {
    ::kill(id_, SIGKILL);
    ::waitpid(id_, nullptr, 0);
}
