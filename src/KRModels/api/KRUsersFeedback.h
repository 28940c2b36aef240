#pragma once
// What the user thinks of the product: what the application sends, and what the API asks for.

#include "coding/IsoDate.h"
#include "coding/RawJson.h"

namespace kestovane {

/// The answer to a question that the API has put.
struct KRUsersFeedbackProtocol {
    std::string id;
    bool allowContact = false;
    std::string language;
    std::uint8_t satisfaction = 0;
    std::optional<std::string> answer;
    std::string version;
    std::string status;
    std::string source;
};

/// How a connection was.
struct KRConnectionRatingProtocol {
    std::string userId;
    std::optional<std::string> feedback;
    std::optional<std::string> tag;
    bool like = false;
    std::optional<std::string> from;
    std::string to;
    std::string source;
    std::string version;
    std::string language;
    bool allowContact = false;
    std::optional<std::string> protocol;
    std::string additional;
    std::optional<std::string> sessionId;
    CODING_RECORD(KRConnectionRatingProtocol, userId, feedback, tag, like, from, to, source, version, language,
                  allowContact, protocol, additional, sessionId)
};

struct KRFeatureFeedbackProtocol {
    std::string feature;
    bool like = false;
    std::optional<std::string> feedbackOption;
    std::optional<std::string> feedbackMessage;
};

struct SurveySubmitRequest {
    std::string questionId;
    std::string answerId;
    std::string answer;
    CODING_RECORD(SurveySubmitRequest, questionId, answerId, answer)
};

/// A question that the API puts to the user.
struct KRAPIUsersFeedback {
    std::string id;
    std::int64_t delay = 0;
    std::optional<std::string> source;
    std::optional<std::string> status;
    std::optional<coding::IsoDate> postponeDate;
    CODING_RECORD(KRAPIUsersFeedback, id, delay, source, status, postponeDate)
};

using KRAPIAppRating = coding::RawJson;
using AntivirusSurvey = coding::RawJson;
/// For referring a friend.
using KRAPIReward = coding::RawJson;

} // namespace kestovane
