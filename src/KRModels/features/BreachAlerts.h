/*
 * Copies alerts received from the API into flat records for the database, with one type for each
 * kind of alert. A converting constructor fills a record in one step, turning the status into its
 * raw text. The card and SSN records also name, by its coded key, the field that is to be sealed.
 */
#pragma once
// What the service watches for the user in leaked data, as the object database keeps it. The numbers are sealed: the
// database that the programs share is not encrypted.

#include "KRModels/api/KRAPIAlert.h"
#include "platform/store/StoredClass.h"

namespace kestovane {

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
    // The dates of an email alert are copied directly, with no parsing, unlike the check date of
    // the other two kinds.
    explicit AlertEmailDBO(const KRAPIAlertEmail& alert)
        : id(alert.id), status(coding::rawValue(alert.status)), lastCheckedAt(alert.lastCheckedAt),
          createdAt(alert.createdAt), updatedAt(alert.updatedAt), email(alert.email),
          newLeaksCount(alert.newLeaksCount), totalLeaks(alert.totalLeaks) {}
};

// Renaming `cardNumber` means changing the text in `storedSealed` too, since that text is not
// derived from the member.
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

    // Has to be declared, because the constructor below keeps the compiler from providing one.
    AlertCreditCardDBO() = default;
    // The time of the last check goes through an ISO text conversion here, and its result lands in
    // the optional date.
    explicit AlertCreditCardDBO(const KRAPIAlertCreditCardData& alert)
        : id(alert.id), status(coding::rawValue(alert.status)), lastCheckedAt(coding::fromIsoText(alert.lastCheckedAt)),
          newLeaksCount(alert.newLeaksCount), totalLeaks(alert.totalLeaks), cardNumber(alert.cardNumber) {}
};

// Built like the card record, so a change to how one is converted or sealed usually concerns the
// other.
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
    explicit AlertSsnDBO(const KRAPIAlertSsnData& alert)
        : id(alert.id), status(coding::rawValue(alert.status)), lastCheckedAt(coding::fromIsoText(alert.lastCheckedAt)),
          newLeaksCount(alert.newLeaksCount), totalLeaks(alert.totalLeaks), ssnNumber(alert.ssnNumber) {}
};

} // namespace kestovane
