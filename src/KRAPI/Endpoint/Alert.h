/*
 * Declares operations to register, confirm and list alert e-mails and to read the watched identity
 * data; the reading ones return raw bytes for the caller to parse.
 */
#pragma once
// What the breach alerts watch.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/features/OrvantaIDNumber.h"

namespace kestovane::Endpoint {

namespace Alert::Email {
Operation<> postResendEmailConfirmation(const std::string& emailId, EmailConfirmationType type);
Operation<> registerEmail(const std::string& email);
// The code becomes part of the path and is redacted in the operation's description.
Operation<> confirmVerificationCode(const std::string& code);
Operation<platform::Bytes> getAlertEmails();
} // namespace Alert::Email

namespace AlertFeatures {
Operation<platform::Bytes> getAlertSsnData();
Operation<platform::Bytes> getAlertCreditCardData();
} // namespace AlertFeatures

} // namespace kestovane::Endpoint
