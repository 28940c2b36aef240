/*
 * Decrypts entry addresses with the passphrase from the settings, which is read anew at each call.
 */
#include "KRModels/locations/RestrictedIPDecryptor.h"

#include "KRModels/AppFoundation/AESSimpleEncryptor.h"
#include "KRModels/AppFoundation/StringHelpers.h"
#include "KRModels/Settings/SettingsAPI.h"

namespace kestovane {

std::vector<std::string> RestrictedIPDecryptor::getDecryptedEntryIPValue(const std::vector<std::string>& from) {
    std::vector<std::string> addresses;
    std::optional<std::string> passphrase = KRSettings::standard().api.restrictedPTRValue.get();
    if (!passphrase) return addresses;
    // Entries that fail are skipped without a gap, so the result can be shorter and its positions
    // needn't match those of the input.
    for (const std::string& entry : from)
        if (auto address = AESEncryption::decrypt(entry, *passphrase); address && isIpAddress(*address))
            addresses.push_back(std::move(*address));
    return addresses;
}

} // namespace kestovane
