/*
 * Describes the diagnostic logs: which folder and file name ending belong to a kind, and how a
 * line is written. A kind's value is the index of its row in one constant table, from which both
 * folderName and makeFileLog read. A line is put together from the time, the source part that
 * sourcePart makes, and the text.
 */
#include "KRLog/DiagLogFiles.h"

#include "KRLog/LogDate.h"

namespace kestovane {

namespace {

struct FileKind {
    std::string_view folder;
    std::string_view postfix;
};

// The rows stand in the order of DiagLogFileKind's enumerators, since row() indexes by value
// without a check; a new kind needs its row at the same position.
constexpr FileKind fileKinds[] = {
    {"application", "-app.log"},     {"api", "-api.log"},
    {"appAntivirus", "-appav.log"},  {"antivirus", "-av.log"},
    {"googleAnalytics", "-ga.log"},  {"restricted", "-restricted.log"},
    {"wireguard", "-wireguard.log"}, {"dnsProxy", "-dnsProxy.log"},
    {"debug", "-debug.log"},         {"vpnStats", "-vpnStats.log"},
    {"events", "-events.log"},       {"tellun", "-tellun.log"},
};

const FileKind& row(DiagLogFileKind kind) { return fileKinds[static_cast<std::size_t>(kind)]; }

} // namespace

std::string_view folderName(DiagLogFileKind kind) { return row(kind).folder; }

std::shared_ptr<RollingFile> makeFileLog(DiagLogFileKind kind, std::filesystem::path directory,
                                         platform::Clock& clock) {
    return std::make_shared<RollingFile>(
        LogFilePolicy{.directory = std::move(directory), .postfix = std::string(row(kind).postfix)}, clock);
}

std::string diagnosticsLine(const LogMessage& message) {
    std::string line = logDate(message.timestamp, "yyyy-MM-dd HH:mm:ss.SSS") + " ";
    CallSite site = message.site;
    for (std::string_view ending : {".cpp", ".h"})
        if (site.file.ends_with(ending)) site.file.remove_suffix(ending.size());
    if (std::string source = sourcePart(site, true, true); !source.empty()) line += source + " ";
    return line + message.text;
}

std::string sourcePart(const CallSite& site, bool withFile, bool withLine) {
    // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole name stays.
    const std::string_view file = site.file.substr(site.file.rfind('/') + 1);
    std::string line = std::to_string(site.line);
    if (withFile && !file.empty()) return "[" + std::string(file) + (withLine ? ":" + line : "") + "]";
    return withLine && site.line != 0 ? "[" + line + "]" : "";
}

} // namespace kestovane
