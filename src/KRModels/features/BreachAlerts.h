#pragma once
// What the service watches for the user in leaked data, as the object database keeps it. The numbers are sealed: the
// database that the programs share is not encrypted.

#include "coding/Record.h"
#include "platform/Clock.h"
#include "platform/store/StoredClass.h"

#include <optional>
#include <string>

namespace kestovane {

struct KRAPIAlertEmail;
struct KRAPIAlertCreditCardData;
struct KRAPIAlertSsnData;

struct AlertEmailDBO {
    std::string id;
    std::string status; // of `AlertEmailStatus`
    std::optional<platform::Date> lastCheckedAt;
    platform::Date createdAt;
    platform::Date updatedAt;
    std::string email;
    std::int64_t newLeaksCount = 0;
    std::int64_t totalLeaks = 0;
    CODING_RECORD(AlertEmailDBO, id, status, lastCheckedAt, createdAt, updatedAt, email, newLeaksCount, totalLeaks)
    STORED_CLASS(AlertEmailDBO, id)

    AlertEmailDBO() = default;
    explicit AlertEmailDBO(const KRAPIAlertEmail& alertEmail);
};

struct AlertCreditCardDBO {
    std::string id;
    std::string status; // of `AlertFeatureStatus`
    std::optional<platform::Date> lastCheckedAt;
    std::int64_t newLeaksCount = 0;
    std::int64_t totalLeaks = 0;
    std::string cardNumber;
    CODING_RECORD(AlertCreditCardDBO, id, status, lastCheckedAt, newLeaksCount, totalLeaks, cardNumber)
    STORED_CLASS(AlertCreditCardDBO, id)
    static constexpr std::string_view storedSealed[] = {"cardNumber"};

    AlertCreditCardDBO() = default;
    explicit AlertCreditCardDBO(const KRAPIAlertCreditCardData& alertCreditCard);
};

struct AlertSsnDBO {
    std::string id;
    std::string status; // of `AlertFeatureStatus`
    std::optional<platform::Date> lastCheckedAt;
    std::int64_t newLeaksCount = 0;
    std::int64_t totalLeaks = 0;
    std::string ssnNumber;
    CODING_RECORD(AlertSsnDBO, id, status, lastCheckedAt, newLeaksCount, totalLeaks, ssnNumber)
    STORED_CLASS(AlertSsnDBO, id)
    static constexpr std::string_view storedSealed[] = {"ssnNumber"};

    AlertSsnDBO() = default;
    explicit AlertSsnDBO(const KRAPIAlertSsnData& alertSsn);
};

} // namespace kestovane
