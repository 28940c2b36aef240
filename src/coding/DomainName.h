#pragma once
// Domain names as DNS messages carry them (RFC 1035, 4.1.4): labels, and pointers to labels written before.
// Every DNS codec of the project reads and writes its names here, and adds its own idea of their text.

#include "coding/ByteReader.h"
#include "coding/ByteWriter.h"

#include <array>
#include <expected>
#include <map>
#include <string>
#include <string_view>

namespace coding {

/// A name read from a message, its pointers resolved. It takes no memory beyond itself, so a hostile message
/// can't make names grow.
class DomainName {
public:
    /// Length bytes included, as the protocol counts.
    static constexpr std::size_t longest = 255;

    enum class Error {
        noLabel,          // the name starts, or goes on, past the end of the message
        cutLabel,         // a label runs past the end
        cutPointer,       // a pointer's second byte is missing
        pointerAhead,     // a pointer that does not point back, where that is asked for
        tooManyPointers,  // a loop, in all likelihood
        unsupportedLabel, // a length byte that is neither a length nor a pointer
        tooLong,
    };

    /// What a codec lets pass.
    struct Rules {
        std::uint8_t longestLabel;
        /// Each pointer must lead to before the place where the last run of labels began.
        bool pointersLeadBack;
    };

    /// Reads the name at the reader's position, and moves past it (past its first pointer, if it has one).
    static std::expected<DomainName, Error> read(ByteReader& reader, Rules rules);

    /// Calls `visit(label, pointedTo)` for each label; `pointedTo` tells those found through a pointer.
    template <class F>
    void forEachLabel(F visit) const {
        for (std::size_t i = 0; i < size_; i += 1 + labels_[i])
            visit(platform::ByteView(labels_).subspan(i + 1, labels_[i]), i >= ownSize_);
    }

private:
    DomainName() = default;

    std::array<std::uint8_t, longest> labels_; // each behind its length byte; without the closing zero
    std::size_t size_ = 0;
    std::size_t ownSize_ = longest; // the part before the first pointer
};

/// Writes names into one message, and points to endings that it has written before.
class DomainNameWriter {
public:
    enum class Error { noRoom, emptyLabel, labelTooLong, nameTooLong };

    /// Writes `labels`, joined by single dots; no labels are the root. Endings are told apart by their text, byte for
    /// byte; `text` is what the whole name is remembered under.
    std::expected<void, Error> write(ByteWriter& writer, std::string_view text, std::string_view labels,
                                     std::uint8_t longestLabel);

    /// Forgets names written at `position` or later, when a writer was rewound to there.
    void rewind(std::size_t position);

private:
    std::map<std::string, std::uint16_t, std::less<>> offsets_;
};

} // namespace coding
