/*
 * Decides where the frameworks' logs lie, what their files are called and what a line contains.
 * Folder and file prefix both come from the bundle's display name, and the folder also depends on
 * whether the system gives a group container. Lines are built from option bits, with the thread
 * label that currentThreadLabel took when the message was logged.
 */
#include "KRLog/KRLogFiles.h"

#include "KRLog/DiagLogFiles.h"
#include "KRLog/LogDate.h"
#include "platform/Queue.h"

#include <fstream>
#include <pthread.h>

namespace kestovane {

namespace fs = std::filesystem;
using platform::Bundle;

// CFBundleName wins whenever it is present. Otherwise trailing dots go first, so that
// "org.sample.Settings." gives "Settings" and not an empty last part.
std::string bundleDisplayName(const Bundle& bundle) {
    if (auto name = bundle.info.find("CFBundleName"); name != bundle.info.end()) return name->second;
    std::string_view identifier = bundle.identifier ? std::string_view(*bundle.identifier) : std::string_view();
    while (identifier.ends_with('.')) identifier.remove_suffix(1);
    identifier = identifier.substr(identifier.rfind('.') + 1);
    return identifier.empty() ? "Unknown" : std::string(identifier);
}

fs::path appDirectory(const fs::path& parent) {
    std::string identifier = Bundle::main().identifier.value_or("");
    // A missing identifier becomes "", which find() reports at position 0, so `parent` comes back
    // unchanged.
    return parent.native().find(identifier) == std::string::npos ? parent / identifier : parent;
}

fs::path logsDirectory(const std::string& appGroup, const Bundle& bundle) {
    auto container = platform::folders::groupContainer(appGroup);
    // Only the caches fallback gets a folder named by the program; in the group container the
    // programs of the group share one path.
    fs::path caches = container ? *container / "Library" / "Caches" : appDirectory(platform::folders::caches());
    fs::path logs = caches / "Diagnostics";
    return bundle == Bundle::main() ? logs : logs / bundleDisplayName(bundle);
}

LogFilePolicy frameworkLogFiles(const std::string& appGroup, const Bundle& bundle) {
    return {.directory = logsDirectory(appGroup, bundle),
            .prefix = bundleDisplayName(bundle) + "-",
            .dateFormat = "yyyy-MM-dd"};
}

// Each part brings its own trailing space, so a part that is left out leaves no gap; with no
// options at all the line is "> text".
std::string frameworkLine(const KRDDLogMessage& message, KRLoggingOptions options) {
    using Options = KRLoggingOptions;
    std::string line;
    auto add = [&](const std::string& part) { line += part + " "; };
    if (contains(options, Options::date)) add(logDate(message.timestamp, "yyyy-MM-dd HH:mm:ss.SSS Z"));
    if (contains(options, Options::bundle) && message.logger.bundle() != Bundle::main())
        add("[" + message.logger.description() + "]");
    if (contains(options, Options::level)) add("[" + description(message.level()) + "]");
    if (contains(options, Options::threadName) && !message.thread.empty()) add("[" + message.thread + "]");
    std::string source =
        sourcePart(message.site, contains(options, Options::fileName), contains(options, Options::lineNumber));
    if (!source.empty()) add(source);
    if (contains(options, Options::functionName) && !message.site.function.empty())
        add(std::string(message.site.function));
    return line + "> " + message.text;
}

namespace {

std::string threadName() {
    // Linux limits a thread name to 15 characters and the terminator.
    char name[16] = "";
    ::pthread_getname_np(::pthread_self(), name, sizeof name);
    return name;
}

/// Also the name of threads that nobody named: they have their creator's.
const std::string& mainThreadName() {
    // For a process, comm holds the name of its main thread. It is read once, so a later renaming
    // is not noticed.
    static const auto& name = [] -> const std::string& {
        auto& text = *new std::string; // never destroyed: anybody may log until the end
        std::getline(std::ifstream("/proc/self/comm"), text);
        return text;
    }();
    return name;
}

} // namespace

std::string currentThreadLabel() {
    constexpr std::string_view ownPrefix = "com.kestovane.";
    std::string label = platform::Queue::currentLabel(); // whole; the name of the queue's thread is cut short
    // Outside a queue, a thread with the main thread's name gets no label; on the main queue the
    // label is dropped too.
    if (label.empty())
        label = threadName() == mainThreadName() ? "" : threadName();
    else if (platform::Queue::main().isCurrent())
        label.clear();
    // Removes every occurrence found from left to right, so ownPrefix followed by "worker" becomes
    // "worker".
    for (std::size_t at = 0; (at = label.find(ownPrefix, at)) != std::string::npos;) label.erase(at, ownPrefix.size());
    return label;
}

} // namespace kestovane
