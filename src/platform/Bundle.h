#pragma once
// Who this process is, and where it keeps its files.

#include "platform/Error.h"

#include <filesystem>
#include <map>
#include <optional>
#include <string>

namespace platform {

/// A packaged program: its identifier, its place and its descriptive values ("CFBundleName",
/// "CFBundleShortVersionString", "CFBundleVersion" …).
struct Bundle {
    std::optional<std::string> identifier;
    std::filesystem::path path;
    std::filesystem::path resources;
    std::map<std::string, std::string> info;
    std::map<std::string, std::string> localizedInfo; // in the user's language

    friend bool operator==(const Bundle&, const Bundle&) = default;

    /// The tunnel extension at the place of the running executable, from which its resources are found.
    static Bundle executable();
    /// The running program. Defaults to the above; the process entry may set another one before anything reads it.
    static const Bundle& main();
    static void setMain(Bundle);
};

/// The folders that the system gives its programs, all under one root: `/` for a service, or the value of
/// the environment's TELLUN_ROOT, which lets tests and trial runs keep to a folder of their own.
namespace folders {
/// Moves the root; for tests. Must come before anything has opened a file.
void setRoot(std::filesystem::path);
std::filesystem::path root();

/// Makes a missing folder, readable by its user only, and those above it, which others may look into. Whatever the
/// process's umask is, nobody else can write there.
Result<> make(const std::filesystem::path&);

/// The folder shared by the programs of an app group; created, readable by its user only. Nothing when it
/// can't be made.
std::optional<std::filesystem::path> groupContainer(const std::string& group);
/// For data that can be made again.
std::filesystem::path caches();
/// For data that the program keeps.
std::filesystem::path applicationSupport();
/// For sockets, locks and other things that end with the machine's run.
std::filesystem::path runtime();
/// An absolute path, such as "/Library/…", under the root.
std::filesystem::path system(const std::string& absolutePath);
} // namespace folders

} // namespace platform
