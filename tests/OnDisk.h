#pragma once
// What stores leave on the disk, and what other processes find there.

#include <filesystem>
#include <fstream>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

/// Of a file, or of all files in a folder. Not for files that this process has open in a store: closing them here
/// would end the store's locks.
inline std::string contentOf(const std::filesystem::path& path) {
    std::string all;
    if (std::filesystem::is_directory(path)) {
        for (const auto& entry : std::filesystem::directory_iterator(path)) all += contentOf(entry.path());
    } else {
        std::ifstream file(path, std::ios::binary);
        all.assign(std::istreambuf_iterator<char>(file), {});
    }
    return all;
}

/// Runs `body` in a process of its own and returns its exit status.
template <class F>
int inAnotherProcess(const F& body) {
    pid_t child = ::fork();
    if (child == 0) ::_exit(body());
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
