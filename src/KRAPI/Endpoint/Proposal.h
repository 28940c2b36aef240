#pragma once
// What the user thinks of the product, and reports of what went wrong.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRAPI/Endpoint/Header.h"
#include "KRModels/AppFoundation/UserDiagnostics.h"
#include "KRModels/api/KRUsersFeedback.h"

namespace kestovane::Endpoint {

namespace Proposal {

namespace AppRate {
Operation<> updateAppRating(const platform::Uuid& withID, std::int64_t rating);
Operation<> delayAppRating(const platform::Uuid& withID, platform::Date delay);
Operation<KRAPIAppRating> getAppRating();
} // namespace AppRate

namespace Survey {
Operation<> submitSurvey(const std::string& surveyId, const SurveySubmitRequest& surveySubmitRequest);
Operation<> closeSurvey(const std::string& surveyId);
Operation<AntivirusSurvey> getSurvey();
Operation<platform::Bytes> getOnboardingQuestionnaire();
} // namespace Survey

namespace UsersFeedback {
Operation<> send(const KRUsersFeedbackProtocol& with, const std::optional<TrackingData>& trackingData,
                 const std::optional<GoogleAnalyticsParameters>& parameters);
Operation<> postpone(const std::string& withID);
Operation<> reject(const KRUsersFeedbackProtocol& with, const std::optional<TrackingData>& trackingData);
Operation<> addNote(const std::string& withID);
Operation<> connectionRating(const KRConnectionRatingProtocol& with, const std::optional<TrackingData>& trackingData,
                             const std::optional<GoogleAnalyticsParameters>& parameters);
Operation<> featureFeedback(const KRFeatureFeedbackProtocol& with);
/// The questions that wait for an answer.
Operation<std::vector<KRAPIUsersFeedback>> current();
} // namespace UsersFeedback

namespace Diagnostics {
struct Receipt {
    std::string id; // of the report
    CODING_RECORD(Receipt, id)
};
/// Needs no token: whoever can't sign in may send it too.
Operation<Receipt> sendDiagnostics(const UserDiagnostics& with);
} // namespace Diagnostics

} // namespace Proposal

namespace Referral::Referrer {
Operation<KRAPIReward> getRewards();
}

} // namespace kestovane::Endpoint
