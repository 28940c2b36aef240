#pragma once
// A text whose parts look different.

#include <string>
#include <vector>

namespace kestovane {

/// In points.
struct ParagraphStyle {
    double paragraphSpacing = 0;
    double paragraphSpacingBefore = 0;
    double firstLineHeadIndent = 0;
    double headIndent = 0; // of all lines but the first
    friend bool operator==(const ParagraphStyle&, const ParagraphStyle&) = default;
};

/// Font and colour are the names that the application's screens know them by.
struct TextAttributes {
    std::string font;
    std::string color;
    ParagraphStyle paragraph;
    friend bool operator==(const TextAttributes&, const TextAttributes&) = default;
};

struct AttributedText {
    struct Run {
        std::string text;
        TextAttributes attributes;
        friend bool operator==(const Run&, const Run&) = default;
    };
    std::vector<Run> runs;
    friend bool operator==(const AttributedText&, const AttributedText&) = default;
};

} // namespace kestovane
