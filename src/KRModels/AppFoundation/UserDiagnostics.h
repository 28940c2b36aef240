#pragma once
// What a user sends to our support.

#include "coding/Enum.h"
#include "platform/Bytes.h"
#include "platform/Uuid.h"

#include <filesystem>
#include <map>

namespace kestovane {

/// Where or why a report was made.
CODING_ENUM(UserDiagnosticsTag, std::string_view, (unableToLogin, "unable_to_login"),
            (unableToConnect, "unable_to_connect"), (fromSettings, "from_settings"),
            (badConnectionRating, "bad_connection_rating"), (realTimeError, "realtime_error"),
            (ransomwareError, "ransomware_error"), (automationTests, "automation_tests"))

/// A report with its archive of logs, to be uploaded as a form.
struct UserDiagnostics {
    std::string email;
    std::optional<std::string> userId;
    UserDiagnosticsTag tag{};
    std::optional<std::string> description; // in the user's words
    platform::Bytes file;                   // a zip archive
    std::filesystem::path fileUrl;          // its last part names the uploaded file

    /// What separates the form's fields; each report has its own.
    std::string urlRequestBoundary = "Boundary-" + platform::Uuid::random().text();
};

CODING_ENUM_NAMES(DiagnosticsInfoTag, bugReport, connectionIssues, speedIssues, blockedContent, other)

/// A report without files: what it is about, and whatever else is worth knowing.
struct DiagnosticsInfo {
    struct Metadata {
        std::string tag;
        std::optional<std::string> comment;
        CODING_RECORD(Metadata, tag, comment)
    };
    std::map<std::string, std::string> customDimensions;
    Metadata metadata;
    CODING_RECORD(DiagnosticsInfo, customDimensions, metadata)
};

} // namespace kestovane
