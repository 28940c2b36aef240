#pragma once
// The second identity that the OrvantaID feature gives the user.

#include "KRModels/api/KRAPIOrvantaID.h"
#include "platform/store/StoredClass.h"

namespace kestovane {

using OrvantaIDProfileCountry = KRAPIOrvantaIDProfile::Country;
using OrvantaIDProfileRegion = KRAPIOrvantaIDProfile::Region;
using OrvantaIDProfileEmail = KRAPIOrvantaIDProfile::Email;

struct OrvantaIDProfileAddress {
    std::optional<OrvantaIDProfileCountry> country;
    std::string city;
    std::optional<std::string> addressOne; // street lines
    std::optional<std::string> addressTwo;
    std::string zip;
    std::optional<OrvantaIDProfileRegion> region;
    CODING_RECORD(OrvantaIDProfileAddress, country, city, addressOne, addressTwo, zip, region)

    OrvantaIDProfileAddress() = default;
    explicit OrvantaIDProfileAddress(const KRAPIOrvantaIDProfile::Address& apiAddress)
        : country(apiAddress.country), city(apiAddress.city), addressOne(apiAddress.addressOne),
          addressTwo(apiAddress.addressTwo), zip(apiAddress.zip), region(apiAddress.region) {}
};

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
    explicit OrvantaIDProfile(const KRAPIOrvantaIDProfile& apiProfile)
        : id(apiProfile.id), firstName(apiProfile.firstName), middleName(apiProfile.middleName),
          lastName(apiProfile.lastName), gender(apiProfile.gender), birthDate(apiProfile.birthDate),
          address(apiProfile.address), emails(apiProfile.emails) {}

    /// The first that is marked as such.
    std::optional<Email> getPrimaryEmail() const;
    /// Nothing without a primary address.
    std::optional<bool> isEmailVerified() const;
    bool doesEmailExist() const { return !emails.empty(); }
};

/// What the database gives out is a plain value already.
using KVOrvantaIDProfile = OrvantaIDProfile;

} // namespace kestovane
