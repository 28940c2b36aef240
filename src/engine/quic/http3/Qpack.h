#pragma once
// Field sections, compressed with QPACK (RFC 9204) by the static table alone: neither side ever waits for the
// other's dynamic table.

#include "engine/quic/http3/Errors.h"
#include "engine/quic/http3/Trace.h"

#include <memory>
#include <optional>
#include <span>

namespace engine::http3 {

using platform::Bytes;
using platform::ByteView;
/// The compressed section, its prefix included. Names go out as they are given.
Bytes encodeFields(std::span<const Field> fields);

/// The detail of an error that came from the QPACK decoder; its text begins with "qpack: ".
struct QpackError {};

/// Reads a section field by field, so that a reader can stop before a small section has become a large list.
/// The library refuses names of more than 256 bytes and values of more than 64 KiB, as they travel.
class FieldSource {
public:
    /// `section` must outlive the source. `collector` gets a copy of every field.
    explicit FieldSource(ByteView section, std::vector<Field>* collector = nullptr);
    ~FieldSource();

    /// Nothing at the end.
    Result<std::optional<Field>> Next();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace engine::http3
