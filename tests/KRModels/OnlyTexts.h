#pragma once

#include "TemporaryFolder.h"
#include "platform/Bundle.h"

#include <fstream>

/// The program's only texts while it lives: one table of one language. For a process that has read none yet.
class OnlyTexts {
public:
    OnlyTexts(const std::string& language, const std::string& table, const std::string& json) {
        const auto texts = folder_.path() / "Localizations_Localizations.bundle" / (language + ".lproj");
        std::filesystem::create_directories(texts);
        std::ofstream(texts / (table + ".json")) << json;
        platform::Bundle::setMain({.resources = folder_.path()});
    }

private:
    const TemporaryFolder folder_;
};
