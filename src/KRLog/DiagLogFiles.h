#pragma once
// The files of the diagnostic logs: a folder and a name for each kind, and how a line looks.

#include "KRLog/LogMessage.h"
#include "KRLog/RollingFile.h"

#include <string_view>

namespace kestovane {

enum class DiagLogFileKind {
    application,
    api,
    appAntivirus,
    antivirus,
    googleAnalytics,
    restricted,
    wireguard,
    dnsProxy,
    debug,
    vpnStats,
    events,
    tellun
};

/// The kind's folder below the programs' common one.
std::string_view folderName(DiagLogFileKind);

/// The log of a kind, its files in `directory`.
std::shared_ptr<RollingFile> makeFileLog(DiagLogFileKind, std::filesystem::path directory, platform::Clock&);

/// "2025-03-01 10:15:00.123 [TunnelManager:42] text"
std::string diagnosticsLine(const LogMessage&);

/// "[TunnelManager.cpp:42]": the name of the source file and the line, each when it is wanted and known; "" for
/// neither.
std::string sourcePart(const CallSite&, bool withFile, bool withLine);

} // namespace kestovane
