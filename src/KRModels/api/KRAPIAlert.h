/*
 * Describes the watched email addresses, credit cards and social security numbers as plain records
 * for JSON. The records share no base and differ in how they hold dates, so code that treats them
 * alike must convert.
 */
#pragma once
// What the breach alerts watch for the user.

#include "coding/Enum.h"
#include "coding/IsoDate.h"

namespace kestovane {

CODING_ENUM_NAMES(AlertEmailStatus, active, pending, scanning)
CODING_ENUM_NAMES(AlertFeatureStatus, active, pending, scanning)

struct KRAPIAlertEmail {
    std::string id;
    AlertEmailStatus status{};
    // Optional, unlike the creation and update dates, so check it before use.
    std::optional<coding::IsoDate> lastCheckedAt;
    std::int64_t newLeaksCount = 0;
    std::int64_t totalLeaks = 0;
    coding::IsoDate createdAt;
    coding::IsoDate updatedAt;
    std::string email;
    CODING_RECORD(KRAPIAlertEmail, id, status, lastCheckedAt, newLeaksCount, totalLeaks, createdAt, updatedAt, email)
};

struct KRAPIAlertCreditCardData {
    std::string id;
    AlertFeatureStatus status{};
    // Held as a plain string, so decoding does not check that it is a date. Parse it before
    // comparing it with an email's lastCheckedAt.
    std::string lastCheckedAt; // a date as text
    std::int64_t newLeaksCount = 0;
    std::int64_t totalLeaks = 0;
    std::string cardNumber;
    CODING_RECORD(KRAPIAlertCreditCardData, id, status, lastCheckedAt, newLeaksCount, totalLeaks, cardNumber)
};

struct KRAPIAlertSsnData {
    std::string id;
    AlertFeatureStatus status{};
    std::string lastCheckedAt; // a date as text
    std::int64_t newLeaksCount = 0;
    std::int64_t totalLeaks = 0;
    std::string ssnNumber;
    CODING_RECORD(KRAPIAlertSsnData, id, status, lastCheckedAt, newLeaksCount, totalLeaks, ssnNumber)
};

} // namespace kestovane
