#pragma once
// What the onboarding checklists are about. The service may know more than this version of the application: every
// other value reads as `unknown`.

#include "coding/Enum.h"

namespace kestovane {

/// The feature that a checklist introduces.
CODING_ENUM(OnboardingProductType, std::string_view, (vpn, "VPN"), (antivirus, "Antivirus"), (alert, "Alert"),
            (search, "Search"), (orvId, "Orvanta ID"), (webContentBlocker, "Web Content Blocker"),
            (antiscam, "Antiscam"), (unknown, "unknown"))
constexpr auto codingFallback(OnboardingProductType) { return OnboardingProductType::unknown; }

/// What a task asks of the user.
CODING_ENUM_NAMES(OnboardingProductTaskType, alertEnterEmail, alertVerifyEmail, avScan, avConfiguration, vpnIntro,
                  vpnFirstConnection, vpnShowLocations, vpnShowDashboard, searchMakeQuery, orvIDCreateEmail,
                  orvIDGeneratedEmail, orvIDExplainUsage, orvIDExplainReceiving, orvIDExplainForwarding,
                  orvIDVerifyEmail, wcbConfiguration, antiscamIntro, unknown)
constexpr auto codingFallback(OnboardingProductTaskType) { return OnboardingProductTaskType::unknown; }

/// Why the user came.
CODING_ENUM_NAMES(OnboardingProductUseCase, privateConnection, streaming, protectDevice, unknown)
constexpr auto codingFallback(OnboardingProductUseCase) { return OnboardingProductUseCase::unknown; }

} // namespace kestovane
