/*
 * Runs the server program as a child process and steers it through two pipes on its standard input
 * and output. start waits for a greeting line that carries the address and port; after that each
 * command is one line out and one line back, so calls from several threads must not overlap.
 */
#include "peer/PeerProcess.h"

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <sstream>
#include <sys/wait.h>

namespace peer {

using platform::Descriptor;
using platform::fail;

platform::Result<std::unique_ptr<PeerProcess>> PeerProcess::start(const std::vector<std::string>& arguments) {
    int input[2], output[2];
    // Close-on-exec keeps these descriptors out of the child; the copies that dup2 makes below
    // lose the flag and remain.
    if (::pipe2(input, O_CLOEXEC) || ::pipe2(output, O_CLOEXEC)) return fail(platform::lastPosixError("pipe"));
    std::unique_ptr<PeerProcess> server(new PeerProcess);
    Descriptor serverInput(input[0]), serverOutput(output[1]);
    server->toServer_ = Descriptor(input[1]);
    server->fromServer_ = Descriptor(output[0]);

    std::string program = TELLUN_PEER_PROGRAM;
    std::string address = "--address", own;
    std::vector<char*> words{program.data(), address.data(), own.data()}; // a later one counts
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, output[1], STDOUT_FILENO);
    int error = ::posix_spawn(&server->process_, program.c_str(), &files, nullptr, words.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error) return fail(program, platform::posixError(error));
    // While this process held the writing end too, readLine would wait forever for a child that
    // died.
    serverOutput.reset();
    std::istringstream greeting(server->readLine());
    std::string word;
    // The second word is the address and the fourth the port; the others are skipped. An empty
    // line, from a child that ended early, fails the stream.
    greeting >> word >> server->address_ >> word >> server->selfHealingPort_;
    if (!greeting) return fail("tellun-peer did not start");
    return server;
}

PeerProcess::~PeerProcess() {
    // Also guards against kill(-1), which would signal every process within reach.
    if (process_ <= 0) return;
    ::kill(process_, SIGTERM);
    ::waitpid(process_, nullptr, 0);
}

std::string PeerProcess::command(const std::string& line) {
    std::string text = line + "\n";
    if (::write(toServer_.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) return "";
    return readLine();
}

std::string PeerProcess::readLine() {
    std::string line;
    // Single bytes, so that nothing after the newline is taken from the next answer. The end of
    // the pipe ends the line too.
    for (char c; ::read(fromServer_.get(), &c, 1) == 1 && c != '\n';) line += c;
    return line;
}

} // namespace peer
