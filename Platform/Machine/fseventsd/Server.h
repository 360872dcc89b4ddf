#pragma once

#include "Platform/Events/ServiceConnection.h"
#include "Platform/Machine/fseventsd/FolderWatch.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace platform::fseventsd {

/// The service's Unix socket. A thread receives the clients' questions. A question that needs the history is queued
/// with a `FolderWatch` mark, and is answered once every change made before the question has been committed.
class Server {
public:
    struct Asked {
        std::uint64_t connection = 0; // 0: a signal asks the service to end
        events::Question question = events::Question::stop;
        std::uint64_t argument = 0;
        std::uint64_t mark = 0;
        std::chrono::steady_clock::time_point time;
        std::string payload;
    };

    /// `signals`: a signalfd that becomes readable when the service is to end.
    Server(const std::string& folder, std::string volume, FolderWatch& watch, Descriptor signals);
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    bool hasQuestions(std::uint64_t mark);
    /// Removes and returns the questions queued up to a mark. The caller answers them.
    std::vector<Asked> take(std::uint64_t mark);
    /// Whether the oldest question has waited so long that its client may time out.
    bool isImpatient();
    /// Tells the clients of all queued questions to start their time-outs anew.
    void askToWait();

    void answer(const Asked& asked, const events::Reply& reply);
    void tellStreams(const events::Reply& reply);

private:
    struct Connection {
        Descriptor socket;
        bool isStream = false;
        bool isHanging = false; // an injected fault: the client gets no replies
        bool isBehind = false;  // the socket was full: `lastNews_` is still to be sent
    };

    void run();
    void accept();
    bool receive(std::uint64_t id);
    void ask(std::uint64_t connection, const events::Request& request, std::string_view payload = {});
    bool send(Connection& connection, const events::Reply& reply);
    void sendMissed(std::uint64_t id);

    const std::string volume_;
    FolderWatch& watch_;
    const Descriptor signals_;
    const Descriptor wake_;
    Descriptor listener_;
    std::uint64_t streamFault_ = 0; // used only by the thread

    std::mutex lock_;
    std::map<std::uint64_t, Connection> connections_;
    std::uint64_t lastConnection_ = 0;
    std::vector<Asked> asked_;
    events::Reply lastNews_;
    bool ends_ = false;
    std::thread thread_;
};

} // namespace platform::fseventsd
