#pragma once
// The second identity that the OrvantaID feature gives the user.

#include "coding/Record.h"
#include "platform/store/StoredClass.h"

#include <optional>
#include <string>
#include <vector>

namespace kestovane {

struct OrvantaIDProfileCountry {
    std::string code;
    std::string name;
    CODING_RECORD(OrvantaIDProfileCountry, code, name)
};

struct OrvantaIDProfileRegion {
    std::string code;
    std::string name;
    CODING_RECORD(OrvantaIDProfileRegion, code, name)
};

struct OrvantaIDProfileAddress {
    std::optional<OrvantaIDProfileCountry> country;
    std::string city;
    std::optional<std::string> addressOne; // street lines
    std::optional<std::string> addressTwo;
    std::string zip;
    std::optional<OrvantaIDProfileRegion> region;
    CODING_RECORD(OrvantaIDProfileAddress, country, city, addressOne, addressTwo, zip, region)
};

struct OrvantaIDProfileEmail {
    std::string id;
    std::string email;
    std::string proxyEmail;
    bool active = false;
    bool primary = false;
    bool forwardingEnabled = false;
    std::optional<std::string> alias;
    CODING_RECORD(OrvantaIDProfileEmail, id, email, proxyEmail, active, primary, forwardingEnabled, alias)
};

struct KRAPIOrvantaIDProfile;

/// Everything is kept as it came; the birth date may be any text.
struct OrvantaIDProfile {
    std::string id;
    std::string firstName;
    std::string middleName;
    std::string lastName;
    std::string gender;
    std::string birthDate;
    std::optional<OrvantaIDProfileAddress> address;
    std::vector<OrvantaIDProfileEmail> emails;
    CODING_RECORD(OrvantaIDProfile, id, firstName, middleName, lastName, gender, birthDate, address, emails)
    STORED_CLASS(OrvantaIDProfile, id)

    using Country = OrvantaIDProfileCountry;
    using Region = OrvantaIDProfileRegion;
    using Address = OrvantaIDProfileAddress;
    using Email = OrvantaIDProfileEmail;

    OrvantaIDProfile() = default;
    explicit OrvantaIDProfile(const KRAPIOrvantaIDProfile& apiProfile);

    /// The first that is marked as such.
    std::optional<Email> getPrimaryEmail() const;
    /// Nothing without a primary address.
    std::optional<bool> isEmailVerified() const;
    bool doesEmailExist() const { return !emails.empty(); }
};

/// What the database gives out is a plain value already.
using KVOrvantaIDProfile = OrvantaIDProfile;

} // namespace kestovane
