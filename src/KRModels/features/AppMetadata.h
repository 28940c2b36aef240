#pragma once

#include "coding/Record.h"

#include <optional>
#include <string>
#include <variant>

namespace kestovane {

/// An application that split tunnelling knows.
struct AppMetadata {
    /// What the application is signed as, when it is known.
    struct Identified {
        std::string id;
        static constexpr std::string_view codingCase = "identified";
        CODING_FIELDS_KEYS(Identified, (id, "_0"))
        friend bool operator==(const Identified&, const Identified&);
    };
    struct NoId {
        CODING_CASE(NoId, "noId")
    };
    struct UndefinedYet {
        CODING_CASE(UndefinedYet, "undefinedYet")
    };
    using SigningId = std::variant<Identified, NoId, UndefinedYet>;

    std::string name;
    std::string path;
    SigningId signingId = UndefinedYet{};
    CODING_FIELDS(AppMetadata, name, path, signingId)

    std::optional<std::string> signingIdValue() const;
    /// What it is signed as, or its path.
    std::string identifier() const;

    /// By what both are signed as, or else by path; so `a == b` and `b == c` do not make `a == c`.
    friend bool operator==(const AppMetadata&, const AppMetadata&);
};

} // namespace kestovane
