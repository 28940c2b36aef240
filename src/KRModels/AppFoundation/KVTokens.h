#pragma once

#include "coding/Record.h"
#include "platform/Bytes.h"
#include "platform/Clock.h"

namespace kestovane {

/// The two tokens of the API, enciphered; they may be stored and exchanged as they are.
struct KVTokens {
    platform::Bytes token;
    platform::Bytes renewToken;
    platform::Date createDate;
    CODING_RECORD(KVTokens, token, renewToken, createDate)
};

} // namespace kestovane
