#pragma once

#include "KRLog/DiagLog.h"

/// Stands in for the diagnostic log while it lives, and lists the messages.
class ListedLog {
public:
    ListedLog() { kestovane::DiagLog::setShared(log_); }
    ~ListedLog() { kestovane::DiagLog::setShared(usual_); }
    std::vector<std::string>& messages() { return log_->messages; }

private:
    struct Log : kestovane::DiagLog {
        std::vector<std::string> messages;
        void log(kestovane::DiagnosticsLogType, std::string message, kestovane::DiagLogFlag, kestovane::LogValue,
                 kestovane::CallSite) override {
            messages.push_back(std::move(message));
        }
    };
    std::shared_ptr<kestovane::DiagLog> usual_ = kestovane::DiagLog::shared();
    std::shared_ptr<Log> log_ = std::make_shared<Log>();
};
