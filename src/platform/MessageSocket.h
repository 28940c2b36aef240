#pragma once
// Whole messages over a connected socket, as DNS exchanges them.

#include "platform/Dial.h"

namespace platform {

/// Datagrams as they are; over a stream, each message behind its length in two bytes. Its context limits every
/// operation. For one thread.
class MessageSocket {
public:
    enum class Protocol { udp, tcp };

    static Result<MessageSocket> dial(Protocol protocol, const SocketAddress& address, const DialOptions& options,
                                      const Context& context);
    MessageSocket(Protocol protocol, Descriptor socket, Context context)
        : protocol_(protocol), socket_(std::move(socket)), context_(std::move(context)) {}

    /// Reads one message into the start of `buffer` and returns its length.
    Result<std::size_t> read(std::span<std::uint8_t> buffer);
    /// At most 65,535 bytes.
    Result<> write(ByteView message);

private:
    Result<> readFully(std::span<std::uint8_t> buffer);

    Protocol protocol_;
    Descriptor socket_;
    Context context_;
};

} // namespace platform
