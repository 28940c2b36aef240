#pragma once

#include "KRModels/AppFoundation/Dates.h"
#include "platform/Bytes.h"
#include "platform/Clock.h"
#include "platform/Error.h"
#include "platform/SecretBytes.h"

#include <functional>
#include <optional>

namespace kestovane {

/// The two tokens of the API, enciphered; they may be stored and exchanged as they are.
struct KVTokens {
    /// Gives the key that they are under: `KVTokensCryptKey::get`.
    using CryptKey = std::function<platform::Result<platform::SecretBytes>()>;

    platform::Bytes token;
    platform::Bytes renewToken;
    platform::Date createDate;
    CODING_RECORD(KVTokens, token, renewToken, createDate)

    /// Stands for no tokens.
    static KVTokens empty() { return {{}, {}, distantPast()}; }

    /// Nothing without a usable key.
    static std::optional<KVTokens> encrypt(const std::string& token, const std::string& renewToken,
                                           platform::Date createDate, const CryptKey&);

    /// Absent when there is no token or the key is another one; an error when there is no usable key.
    platform::Result<std::optional<std::string>> decryptedToken(const CryptKey& usingKey) const;
    platform::Result<std::optional<std::string>> decryptedRenewToken(const CryptKey& usingKey) const;
};

} // namespace kestovane
