#pragma once

#include "Platform/Foundation/Files.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace platform::events {

/// Where one machine's recording service is found. Taken once and kept, so that a stream stays with its machine.
struct ServiceAddress {
    std::string machineRoot;
    std::string volume; // the folder whose changes it records

    static ServiceAddress current();

    /// The service's own folder, which only its user may enter. It holds the socket, the history and the lock.
    std::string folder() const;

    friend auto operator<=>(const ServiceAddress&, const ServiceAddress&) = default;
};

inline constexpr const char* socketName = "socket";
inline constexpr const char* historyName = "history.sqlite";

/// The version of the socket protocol, which has one message per packet. A service exits when a client of another
/// version asks.
inline constexpr std::uint32_t protocolVersion = 3;

enum class Question : std::uint32_t {
    hello,
    createStream,
    startStream,
    position, // the ID of the last change that was made before the question
    stop,
    dropForStreams,
    dropForGood,
    announce,
    renewStore,
    setStreamFault,
    record, // the payload lists changes: for each its flags in decimal, a blank, its path and a null byte
};

/// The longest payload of a request, in bytes.
inline constexpr std::size_t longestPayload = 64 << 10;

/// Followed by the data volume's path, a null byte and the payload.
struct Request {
    std::uint32_t version = protocolVersion;
    Question question = Question::hello;
    std::uint64_t argument = 0;
};

struct Reply {
    enum class Kind : std::uint32_t {
        accepted,
        refused,
        leaving,   // the service doesn't match the request and exits
        changed,   // to streams: the history reaches up to `id`
        dropped,   // to streams: like `changed`, but skip the new events
        announced, // to streams: an entry of its own with `flags`
        working,   // the answer takes longer: the service is catching up with the volume
    };
    Kind kind = Kind::accepted;
    std::uint32_t flags = 0;
    std::uint64_t id = 0;
    std::uint64_t device = 0; // the data volume's
    char storeUUID[36] = {};
};

/// A connection to the service. Both sides check that the peer runs as the same user.
class ServiceConnection {
public:
    /// Nothing where no service could be reached within `seconds`. With `starts`, the service is started if it isn't
    /// running, but not by a process that `isToldToEnd`; if that start fails, there is no second try.
    static std::optional<ServiceConnection> open(const ServiceAddress& address, double seconds, bool starts = true);

    bool send(Question question, std::uint64_t argument = 0, std::string_view payload = {}) const;
    /// The next message; nothing when `seconds` have passed or the service has gone (`isOpen`). A `working` reply is
    /// not returned: it restarts the time-out.
    std::optional<Reply> receive(double seconds);
    /// The answer to a question, where no stream has been started on this connection.
    std::optional<Reply> ask(Question question, double seconds, std::uint64_t argument = 0);

    bool isOpen() const { return static_cast<bool>(socket_); }
    int descriptor() const { return socket_.get(); }

private:
    ServiceConnection(Descriptor socket, std::string volume) : socket_(std::move(socket)), volume_(std::move(volume)) {}
    static std::optional<ServiceConnection> connect(const ServiceAddress& address);
    std::optional<Reply> receiveOne(double seconds);

    Descriptor socket_;
    std::string volume_;
};

/// The socket's address, short enough however long the folder's path is. Valid while `folder` is open.
std::string socketPath(const Descriptor& folder);

/// Whether the process at the other end belongs to this process's user.
bool isOwnPeer(int socket);

} // namespace platform::events
