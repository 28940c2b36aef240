/*
 * Holds the records exchanged with the identity service, which are independent of one another
 * except that a profile contains one address and a list of emails. Optional fields mark what may
 * be missing; the others are plain values. No field is validated here, so phone numbers, dates and
 * codes are whatever text arrived.
 */
#pragma once
// The identity feature: its phone number, its events and the invented persona.

#include "coding/Record.h"

#include <optional>
#include <string>
#include <vector>

namespace kestovane {

struct KRAPIOrvantaIDNumber {
    std::string number;
    bool servicesEnabled = false;
    std::string id;
    std::string providerName;
    CODING_RECORD(KRAPIOrvantaIDNumber, number, servicesEnabled, id, providerName)
};

/// Tells the service of something that happened on the device.
struct KRAPIOrvantaIDEvent {
    // This and source are the fields an event must have. The rest are optional, so one record can
    // serve different kinds of event and each fills in what applies.
    std::string eventType;
    std::optional<std::string> bundleId;
    std::optional<bool> sandbox;
    std::optional<std::string> pushToken;
    std::optional<std::string> voipToken;
    std::optional<std::string> deviceId;
    std::optional<std::string> conversationId;
    std::optional<std::string> messageId;
    // Three states: absent says nothing about reading, which is different from false.
    std::optional<bool> read;
    std::optional<std::string> body;
    std::optional<std::string> type;
    std::string source;
    CODING_RECORD(KRAPIOrvantaIDEvent, eventType, bundleId, sandbox, pushToken, voipToken, deviceId, conversationId,
                  messageId, read, body, type, source)
};

struct KRAPIOrvantaIDProfile {
    struct Country {
        std::string code;
        std::string name;
        CODING_RECORD(Country, code, name)
    };
    struct Region {
        std::string code;
        std::string name;
        CODING_RECORD(Region, code, name)
    };
    struct Address {
        Country country;
        std::string city;
        std::optional<std::string> addressOne;
        std::optional<std::string> addressTwo;
        std::string zip;
        // Optional as a whole, but a region that is present has both a code and a name.
        std::optional<Region> region;
        CODING_RECORD(Address, country, city, addressOne, addressTwo, zip, region)
    };
    struct Email {
        std::string id;
        // Two addresses in one record: this one and proxyEmail are separate fields, so take care
        // which is shown or sent to.
        std::string email;
        std::string proxyEmail;
        bool active = false;
        bool primary = false;
        bool forwardingEnabled = false;
        std::optional<std::string> alias;
        CODING_RECORD(Email, id, email, proxyEmail, active, primary, forwardingEnabled, alias)
    };

    std::string id;
    std::string firstName;
    std::string middleName;
    std::string lastName;
    std::string gender;
    // Kept as text, so its format must be known before any date arithmetic.
    std::string birthDate;
    Address address;
    // May be empty, and nothing here ensures that exactly one entry is primary.
    std::vector<Email> emails;
    CODING_RECORD(KRAPIOrvantaIDProfile, id, firstName, middleName, lastName, gender, birthDate, address, emails)
};

} // namespace kestovane
