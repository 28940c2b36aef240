#pragma once
// What ties the log lines of one request together: its transaction identifier.

#include "platform/Error.h"

#include <string>

namespace engine::log {

class LoggableInterface {
public:
    virtual ~LoggableInterface() = default;

    /// Gives it an identifier unless it has one.
    virtual void CreateFromContext() = 0;
    virtual std::string GetGlobalTransactionID() const = 0;
    /// Takes over the other's identifier unless it has one of its own.
    virtual void MergeGlobalTransactionID(const LoggableInterface& other) = 0;
    /// Makes a new identifier; fails when it has one already.
    virtual platform::Result<> SetGlobalTransactionID() = 0;
};

/// Written as JSON with the key "x-global-transaction-id". Belongs to one thread at a time.
class Loggable final : public LoggableInterface {
public:
    Loggable() = default;
    explicit Loggable(std::string globalTransactionID) : GlobalTransactionID(std::move(globalTransactionID)) {}

    void CreateFromContext() override;
    std::string GetGlobalTransactionID() const override { return GlobalTransactionID; }
    void MergeGlobalTransactionID(const LoggableInterface& other) override;
    platform::Result<> SetGlobalTransactionID() override;

    /// "req-" and a new UUID.
    static std::string GenerateGlobalTransactionID();

    std::string GlobalTransactionID;
};

} // namespace engine::log
