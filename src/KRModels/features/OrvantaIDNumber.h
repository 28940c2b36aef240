#pragma once

#include "KRModels/api/KRAPIOrvantaID.h"
#include "coding/Enum.h"
#include "platform/store/StoredClass.h"

namespace kestovane {

/// The phone number of the user's second identity.
struct OrvantaIDNumber {
    std::string id;
    bool servicesEnabled = false;
    std::string number;
    std::string providerName; // one of `OrvIDPhoneProviderName`, an older one, or a new one
    CODING_RECORD(OrvantaIDNumber, id, servicesEnabled, number, providerName)
    STORED_CLASS(OrvantaIDNumber, id)

    OrvantaIDNumber() = default;
    explicit OrvantaIDNumber(const KRAPIOrvantaIDNumber& apiNumber)
        : id(apiNumber.id), servicesEnabled(apiNumber.servicesEnabled), number(apiNumber.number),
          providerName(apiNumber.providerName) {}
};

CODING_ENUM(OrvIDPhoneProviderName, std::string_view, (telnyx, "KestovaneMobile2"))

/// The feature that an e-mail address is confirmed for; the raw value ends the path of the request for another mail.
CODING_ENUM(EmailConfirmationType, std::string_view, (alert, ""), (orvId, "/orvid"))

CODING_ENUM_NAMES(OrvantaIDUpdateErrors, noProfile)

} // namespace kestovane
