#pragma once

#include "coding/Record.h"
#include "platform/Clock.h"
#include "platform/store/StoredClass.h"

#include <optional>
#include <string>

namespace kestovane {

/// A thread of text messages with the user's OrvantaID number: who writes, and the last message.
struct OrvantaIDConversationDBO {
    std::string id;
    std::string senderNumber;
    std::string lastMessageText;
    platform::Date lastMessageDate;
    std::string lastMessageId;
    bool hasBeenRead = false;
    std::optional<std::int64_t> errorCode; // of the last message
    CODING_RECORD(OrvantaIDConversationDBO, id, senderNumber, lastMessageText, lastMessageDate, lastMessageId,
                  hasBeenRead, errorCode)
    STORED_CLASS(OrvantaIDConversationDBO, id)
};

} // namespace kestovane
