/*
 * Converts a connection's transport parameters to and from the bytes of the handshake and of a
 * session ticket. One table, the template parameters, ties each ID to its field and rule. A Writer
 * goes through it once and appends what applies; read splits its input into ID, length and value
 * and goes through the table again for each of them, with a fresh ParameterReader. Conditions that
 * involve several parameters, such as missing, repeated or contradicting ones, are checked after
 * the last one was read. Tickets hold a subset behind a version number and needn't contain the
 * connection IDs.
 */
#include "engine/quic/wire/TransportParameters.h"

#include "coding/Text.h"
#include "engine/quic/wire/Varint.h"
#include "platform/Random.h"

#include <fmt/format.h>
#include <limits>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {

constexpr Duration minRemoteIdleTimeout = 5s;
// Leads each ticket. UnmarshalFromSessionTicket refuses any other number, so a changed layout with
// a new number makes older tickets unreadable instead of misread.
constexpr std::uint64_t ticketVersion = 1;

/// How a parameter is written, and what a received one must keep to.
struct Rule {
    // Only the Writer looks at this; a received parameter is read whatever it says.
    bool written = true;
    bool inTicket = false;
    const char* serverOnly = nullptr; // its name, with the article, in the refusal
    // Both limits are inclusive, are checked only on reading, and count in the unit on the wire:
    // the 16383 of max_ack_delay is in milliseconds. A rule that narrows either one needs
    // `outside` too, or its refusal would have no text.
    std::uint64_t min = 0;
    std::uint64_t max = std::numeric_limits<std::uint64_t>::max();
    const char* outside = ""; // the refusal, given the value and the limit
};

/// Every parameter, once: drives writing and reading. `p` is a TransportParameters, constant when written.
/// In the order in which they are written.
template <class IO>
void parameters(IO& io, auto& p) {
    // Tickets keep the limits that a client needs for early data on a resumed connection, before
    // the server's new parameters arrive.
    io.number(0x05, p.InitialMaxStreamDataBidiLocal, {.inTicket = true});
    io.number(0x06, p.InitialMaxStreamDataBidiRemote, {.inTicket = true});
    io.number(0x07, p.InitialMaxStreamDataUni, {.inTicket = true});
    io.number(0x04, p.InitialMaxData, {.inTicket = true});
    io.number(
        0x08, p.MaxBidiStreamNum,
        {.inTicket = true, .max = maxStreamCount, .outside = "initial_max_streams_bidi too large: {} (maximum {})"});
    io.number(
        0x09, p.MaxUniStreamNum,
        {.inTicket = true, .max = maxStreamCount, .outside = "initial_max_streams_uni too large: {} (maximum {})"});
    io.duration(0x01, p.MaxIdleTimeout, 1ms, {});
    // Zero stands for a value not given: it isn't written, and after a handshake read turns it
    // into maxByteCount.
    io.number(0x03, p.MaxUDPPayloadSize,
              {.written = p.MaxUDPPayloadSize > 0,
               .min = minMaxUDPPayloadSize,
               .outside = "invalid value for max_udp_payload_size: {} (minimum {})"});
    io.duration(0x0b, p.MaxAckDelay, 1ms,
                {.written = p.MaxAckDelay != defaultMaxAckDelay,
                 .max = 16383,
                 .outside = "invalid value for max_ack_delay: {}ms (maximum {}ms)"});
    io.number(0x0a, p.AckDelayExponent,
              {.written = p.AckDelayExponent != defaultAckDelayExponent,
               .max = 20,
               .outside = "invalid value for ack_delay_exponent: {} (maximum {})"});
    io.flag(0x0c, p.DisableActiveMigration, "disable_active_migration", {});
    io.resetToken(0x02, p.StatelessResetToken, {.serverOnly = "a stateless_reset_token"});
    io.connectionID(0x00, p.OriginalDestinationConnectionID, {.serverOnly = "an original_destination_connection_id"});
    io.preferredAddress(0x0d, p.PreferredAddress, {.serverOnly = "a preferred_address"});
    // A ticket states this limit even when it is 2, whereas the handshake leaves a 2 out.
    io.number(0x0e, p.ActiveConnectionIDLimit,
              {.written = p.ActiveConnectionIDLimit != 2 || io.ticket,
               .inTicket = true,
               .min = 2,
               .outside = "invalid value for active_connection_id_limit: {} (minimum {})"});
    io.connectionID(0x0f, p.InitialSourceConnectionID, {});
    io.optionalConnectionID(0x10, p.RetrySourceConnectionID, {.serverOnly = "a retry_source_connection_id"});
    io.number(0x20, p.MaxDatagramFrameSize, {.written = p.MaxDatagramFrameSize != noByteCount, .inTicket = true});
    io.flag(0x17f7586d2cb571, p.EnableResetStreamAt, "reset_stream_at", {.inTicket = true});
    // Counts in microseconds, unlike max_ack_delay: 2ms goes out as 2000 here and as 2 there.
    io.optionalDuration(0xff04de1b, p.MinAckDelay, 1us, {});
}

// Appends parameters to a buffer that it doesn't own. Its methods match those of ParameterReader
// in name and argument order, because the table calls both through one template; a new kind of
// value needs a method in each class.
class Writer {
public:
    Writer(Perspective sender, bool forTicket, Bytes& buffer) : ticket(forTicket), sender_(sender), buffer_(buffer) {}

    const bool ticket;

    // Writes ID, length and value as variable-length integers; the length is the encoded size of
    // the value. An InitialMaxData of 1000 becomes 04 02 43 e8: ID 4, two bytes, and 1000 with the
    // two-byte mark in its top bits.
    void number(std::uint64_t id, auto value, const Rule& rule) {
        if (!begin(id, rule)) return;
        auto number = static_cast<std::uint64_t>(value);
        quicvarint::Append(buffer_, static_cast<std::uint64_t>(quicvarint::Len(number)));
        quicvarint::Append(buffer_, number);
    }
    // The division drops what is less than one unit: 1500us in units of 1ms is written as 1.
    void duration(std::uint64_t id, Duration value, Duration unit, const Rule& rule) { number(id, value / unit, rule); }
    void optionalDuration(std::uint64_t id, const std::optional<Duration>& value, Duration unit, const Rule& rule) {
        if (value) duration(id, *value, unit, rule);
    }
    // Presence alone means true, so false writes nothing, and true an ID with length 0. The
    // unnamed argument serves the reader's refusals.
    void flag(std::uint64_t id, bool value, const char*, const Rule& rule) {
        if (value) bytes(id, {}, rule);
    }
    void connectionID(std::uint64_t id, const ConnectionID& value, const Rule& rule) { bytes(id, value.Bytes(), rule); }
    void optionalConnectionID(std::uint64_t id, const std::optional<ConnectionID>& value, const Rule& rule) {
        if (value) connectionID(id, *value, rule);
    }
    void resetToken(std::uint64_t id, const std::optional<StatelessResetToken>& value, const Rule& rule) {
        if (value) bytes(id, *value, rule);
    }
    void preferredAddress(std::uint64_t id, const std::optional<PreferredAddress>& value, const Rule& rule) {
        if (!value) return;
        // Collected apart, because the length goes before the value. The fixed parts take 6, 18, 1
        // and 16 bytes, so an ID of 8 bytes makes 49.
        Bytes content;
        appendEndpoint(content, value->IPv4);
        appendEndpoint(content, value->IPv6);
        content.push_back(static_cast<std::uint8_t>(value->ConnectionID.Len()));
        append(content, value->ConnectionID.Bytes());
        append(content, value->StatelessResetToken);
        bytes(id, content, rule);
    }

    void bytes(std::uint64_t id, ByteView value, const Rule& rule) {
        if (!begin(id, rule)) return;
        quicvarint::Append(buffer_, value.size());
        append(buffer_, value);
    }

private:
    /// Zeros for none.
    template <std::size_t N>
    static void appendEndpoint(Bytes& content, const std::optional<Endpoint<N>>& endpoint) {
        const auto written = endpoint.value_or(Endpoint<N>{});
        append(content, written.address);
        appendBigEndian(content, written.port, 2);
    }

    // Decides whether a parameter goes out and, if so, writes its ID. After true the caller must
    // append length and value, or a reader would take the next parameter for them.
    bool begin(std::uint64_t id, const Rule& rule) {
        if (!rule.written || (ticket && !rule.inTicket) || (rule.serverOnly && sender_ != Perspective::Server))
            return false;
        quicvarint::Append(buffer_, id);
        return true;
    }

    Perspective sender_;
    Bytes& buffer_;
};

/// Reads one parameter: the call with its ID does, all others do nothing.
class ParameterReader {
public:
    /// `rest` begins with the parameter's value, `length` long. A value that claims to be longer than that is
    /// read as it claims, and then found out.
    ParameterReader(Perspective sender, std::uint64_t id, std::size_t length, ByteView rest)
        : sender_(sender), id_(id), length_(length), rest_(rest) {}

    static constexpr bool ticket = false;
    // Stays a success when no call matches the ID, which is how unknown parameters are passed
    // over.
    Result<> result;

    template <class T>
    void number(std::uint64_t id, T& value, const Rule& rule) {
        if (auto read = numberFor(id, rule)) value = static_cast<T>(*read);
    }
    void duration(std::uint64_t id, Duration& value, Duration unit, const Rule& rule) {
        auto read = numberFor(id, rule);
        if (!read) return;
        // A variable-length integer can name more units than Duration holds. Such a value becomes
        // Duration::max(), since the multiplication would overflow.
        auto longest = static_cast<std::uint64_t>(Duration::max() / unit);
        value = *read > longest ? Duration::max() : unit * static_cast<std::int64_t>(*read);
    }
    void optionalDuration(std::uint64_t id, std::optional<Duration>& value, Duration unit, const Rule& rule) {
        // The ID is compared before emplace; otherwise reading any other parameter would make this
        // one look present.
        if (id == id_) duration(id, value.emplace(), unit, rule);
    }
    void flag(std::uint64_t id, bool& value, const char* name, const Rule& rule) {
        if (!isFor(id, rule)) return;
        if (length_ != 0) return refuse(fmt::format("wrong length for {}: {} (expected empty)", name, length_));
        value = true;
    }
    void connectionID(std::uint64_t id, ConnectionID& value, const Rule& rule) {
        if (!isFor(id, rule)) return;
        // Only the upper bound needs a check here: read has made sure that length_ bytes are there
        // for first().
        if (length_ > maxConnectionIDLen) return refuse("invalid Connection ID length");
        value = ConnectionID(rest_.first(length_));
    }
    void optionalConnectionID(std::uint64_t id, std::optional<ConnectionID>& value, const Rule& rule) {
        if (id == id_) connectionID(id, value.emplace(), rule);
    }
    void resetToken(std::uint64_t id, std::optional<StatelessResetToken>& value, const Rule& rule) {
        if (!isFor(id, rule)) return;
        if (length_ != sizeof(StatelessResetToken))
            return refuse(fmt::format("wrong length for stateless_reset_token: {} (expected 16)", length_));
        std::copy_n(rest_.begin(), length_, value.emplace().begin());
    }
    void preferredAddress(std::uint64_t id, std::optional<PreferredAddress>& value, const Rule& rule) {
        if (!isFor(id, rule)) return;
        // The reader sees all the remaining input, not just this value, so the bytes consumed are
        // compared with the declared length at the end. A value left half filled by a refusal goes
        // no further, because read then returns the error instead of the parameters.
        Reader reader(rest_);
        PreferredAddress& preferred = value.emplace();
        readEndpoint(reader, preferred.IPv4);
        readEndpoint(reader, preferred.IPv6);
        std::size_t idLength = reader.byte();
        if (!reader.error() && (idLength == 0 || idLength > maxConnectionIDLen))
            return refuse(fmt::format("invalid connection ID length: {}", idLength));
        ByteView connectionID = reader.bytes(idLength);
        ByteView token = reader.bytes(sizeof(StatelessResetToken));
        if (reader.error()) return refuse(reader.error()->text());
        if (reader.consumed() != length_)
            return refuse(
                fmt::format("expected preferred_address to be {} long, read {} bytes", length_, reader.consumed()));
        preferred.ConnectionID = ConnectionID(connectionID);
        std::copy(token.begin(), token.end(), preferred.StatelessResetToken.begin());
    }

private:
    /// An address or port of zero stands for none.
    template <std::size_t N>
    static void readEndpoint(Reader& reader, std::optional<Endpoint<N>>& target) {
        Endpoint<N> read;
        const ByteView address = reader.bytes(N);
        std::copy(address.begin(), address.end(), read.address.begin());
        read.port = static_cast<std::uint16_t>(reader.integer(2));
        if (read.port != 0 && read.address != decltype(read.address){}) target = read;
    }

    void refuse(std::string text) { result = fail(std::move(text)); }

    // Tells whether this call is the one for the parameter at hand. If a client sent what only a
    // server may, it also records the refusal, and the caller leaves the field alone.
    bool isFor(std::uint64_t id, const Rule& rule) {
        if (id != id_) return false;
        if (!rule.serverOnly || sender_ == Perspective::Server) return true;
        refuse(fmt::format("client sent {}", rule.serverOnly));
        return false;
    }

    std::optional<std::uint64_t> numberFor(std::uint64_t id, const Rule& rule) {
        if (!isFor(id, rule)) return std::nullopt;
        // Parsed without regard to length_, then both must agree: 43 e8 with a declared length of
        // 1 parses as 1000 in two bytes and is refused. The limits are compared only after that.
        auto parsed = quicvarint::Parse(rest_);
        if (!parsed)
            refuse(fmt::format("error while reading transport parameter {}: {}", id, parsed.error().text()));
        else if (parsed->length != length_)
            refuse(fmt::format("inconsistent transport parameter length for transport parameter {:#x}", id));
        else if (parsed->value < rule.min)
            refuse(fmt::format(fmt::runtime(rule.outside), parsed->value, rule.min));
        else if (parsed->value > rule.max)
            refuse(fmt::format(fmt::runtime(rule.outside), parsed->value, rule.max));
        else
            return parsed->value;
        return std::nullopt;
    }

    Perspective sender_;
    std::uint64_t id_;
    std::size_t length_;
    ByteView rest_;
};

// For 04 02 43 e8, the first two bytes give ID 4 and length 2, the table stores 1000 in
// InitialMaxData, and the loop ends with no data left. Empty input skips the loop, and then fails
// for want of the required connection IDs unless it comes from a ticket.
Result<TransportParameters> read(ByteView data, Perspective sender, bool fromTicket) {
    TransportParameters p;
    std::vector<std::uint64_t> ids;
    while (!data.empty()) {
        Reader reader(data);
        std::uint64_t id = reader.varint();
        std::uint64_t length = reader.varint();
        if (reader.error()) return fail(*reader.error());
        data = data.subspan(reader.consumed());
        // Must come before the ParameterReader and the subspan below, which both rely on `length`
        // bytes being there.
        if (length > data.size())
            return fail(fmt::format("remaining length ({}) smaller than parameter length ({})", data.size(), length));
        // Unknown IDs are kept as well, so repeating one of them is also refused.
        ids.push_back(id);
        ParameterReader parameter(sender, id, length, data);
        parameters(parameter, p);
        if (!parameter.result) return fail(parameter.result.error());
        data = data.subspan(length);
    }
    // A peer's time-out of a few seconds would end connections whose answers are merely slow.
    if (p.MaxIdleTimeout > 0s) p.MaxIdleTimeout = std::max(p.MaxIdleTimeout, minRemoteIdleTimeout);
    // Waits for the end of the loop, because the two delays may arrive in either order. Equal ones
    // pass.
    if (p.MinAckDelay && *p.MinAckDelay > p.MaxAckDelay)
        return fail(fmt::format("min_ack_delay ({}) is greater than max_ack_delay ({})",
                                coding::durationText(*p.MinAckDelay), coding::durationText(p.MaxAckDelay)));

    // The binary search needs this order, and adjacent_find notices equal IDs only as neighbours.
    std::sort(ids.begin(), ids.end());
    if (!fromTicket) {
        auto received = [&](std::uint64_t id) { return std::binary_search(ids.begin(), ids.end(), id); };
        if (sender == Perspective::Server && !received(0x00)) return fail("missing original_destination_connection_id");
        if (p.MaxUDPPayloadSize == 0) p.MaxUDPPayloadSize = maxByteCount;
        if (!received(0x0f)) return fail("missing initial_source_connection_id");
    }
    if (auto repeated = std::adjacent_find(ids.begin(), ids.end()); repeated != ids.end())
        return fail(fmt::format("received duplicate transport parameter {:#x}", *repeated));
    return p;
}

// Puts the protocol's error code on whatever read refuses and keeps the text, so the checks above
// can fail with plain messages.
Result<TransportParameters> readOrRefuse(ByteView data, Perspective sender, bool fromTicket) {
    auto parameters = read(data, sender, fromTicket);
    if (parameters) return parameters;
    return fail(transportError(TransportErrorCode::TRANSPORT_PARAMETER_ERROR, parameters.error().text()));
}

} // namespace

Result<Bytes> TransportParameters::Marshal(Perspective sender) const {
    Bytes buffer;
    Writer writer(sender, false, buffer);
    // One byte chooses the ID, one the length, and up to 15 of the others are the content. Bytes
    // of 2 and 35 give ID 89 with 3 bytes. IDs of the form 31 * N + 27 are reserved by the
    // protocol for parameters that a receiver must ignore.
    std::array<std::uint8_t, 18> random;
    if (auto filled = platform::fillRandom(random); !filled) return fail(filled.error());
    writer.bytes(31u * random[0] + 27, ByteView(random).subspan(2, random[1] % 16), {});
    parameters(writer, *this);
    return buffer;
}

Result<TransportParameters> TransportParameters::Unmarshal(ByteView data, Perspective sender) {
    return readOrRefuse(data, sender, false);
}

// Adds no random parameter, so equal parameters give equal bytes and there is no error to return.
// Fields whose rule lacks inTicket are left out and come back with their initial values.
Bytes TransportParameters::MarshalForSessionTicket() const {
    Bytes buffer;
    quicvarint::Append(buffer, ticketVersion);
    Writer writer(Perspective::Server, true, buffer);
    parameters(writer, *this);
    return buffer;
}

Result<TransportParameters> TransportParameters::UnmarshalFromSessionTicket(ByteView data) {
    Reader reader(data);
    std::uint64_t version = reader.varint();
    if (reader.error()) return fail(*reader.error());
    if (version != ticketVersion)
        return fail(fmt::format("unknown transport parameter marshaling version: {}", version));
    return readOrRefuse(reader.rest(), Perspective::Server, true);
}

// True when none of the compared limits has fallen; equal ones pass. If InitialMaxData was 1000
// and is now 999, the answer is false. Data sent early under the remembered limits could exceed a
// lower one.
bool TransportParameters::KeepsLimitsOf(const TransportParameters& earlier) const {
    return MaxDatagramFrameSize >= earlier.MaxDatagramFrameSize &&
           ActiveConnectionIDLimit >= earlier.ActiveConnectionIDLimit && InitialMaxData >= earlier.InitialMaxData &&
           InitialMaxStreamDataBidiLocal >= earlier.InitialMaxStreamDataBidiLocal &&
           InitialMaxStreamDataBidiRemote >= earlier.InitialMaxStreamDataBidiRemote &&
           InitialMaxStreamDataUni >= earlier.InitialMaxStreamDataUni && MaxBidiStreamNum >= earlier.MaxBidiStreamNum &&
           MaxUniStreamNum >= earlier.MaxUniStreamNum;
}

// Optional parts appear only when set. The reset token is shown by its length alone, which keeps
// its bytes out of the text: whoever knows them can end the connection.
std::string TransportParameters::String() const {
    std::string text =
        fmt::format("&wire.TransportParameters{{OriginalDestinationConnectionID: {}, InitialSourceConnectionID: {}, ",
                    OriginalDestinationConnectionID.String(), InitialSourceConnectionID.String());
    if (RetrySourceConnectionID)
        text += fmt::format("RetrySourceConnectionID: {}, ", RetrySourceConnectionID->String());
    text += fmt::format("InitialMaxStreamDataBidiLocal: {}, InitialMaxStreamDataBidiRemote: {}, "
                        "InitialMaxStreamDataUni: {}, InitialMaxData: {}, MaxBidiStreamNum: {}, MaxUniStreamNum: {}, "
                        "MaxIdleTimeout: {}, AckDelayExponent: {}, MaxAckDelay: {}, ActiveConnectionIDLimit: {}",
                        InitialMaxStreamDataBidiLocal, InitialMaxStreamDataBidiRemote, InitialMaxStreamDataUni,
                        InitialMaxData, MaxBidiStreamNum, MaxUniStreamNum, coding::durationText(MaxIdleTimeout),
                        AckDelayExponent, coding::durationText(MaxAckDelay), ActiveConnectionIDLimit);
    if (StatelessResetToken) text += ", StatelessResetToken: 16 bytes";
    if (MaxDatagramFrameSize != noByteCount) text += fmt::format(", MaxDatagramFrameSize: {}", MaxDatagramFrameSize);
    text += fmt::format(", EnableResetStreamAt: {}", EnableResetStreamAt);
    if (MinAckDelay) text += fmt::format(", MinAckDelay: {}", coding::durationText(*MinAckDelay));
    return text + "}";
}

} // namespace engine::quic
