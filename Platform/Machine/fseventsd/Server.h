#pragma once

#include "Platform/Events/ServiceConnection.h"
#include "Platform/Machine/fseventsd/FolderWatch.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace platform::fseventsd {

/// The service's socket. A thread of its own takes the questions; those that need the history wait here until all that
/// happened before them has been recorded.
class Server {
public:
    struct Asked {
        std::uint64_t connection = 0; // 0: the system asks the service to end
        events::Question question = events::Question::stop;
        std::uint64_t argument = 0;
        std::uint64_t mark = 0;
        std::chrono::steady_clock::time_point time;
    };

    /// `signals`: a descriptor that can be read when the service is to end.
    Server(const std::string& folder, std::string volume, FolderWatch& watch, Descriptor signals);
    ~Server();
    Server(const Server&) = delete;
    Server& operator=(const Server&) = delete;

    bool hasQuestions(std::uint64_t mark);
    /// The questions up to a mark, which are answered now.
    std::vector<Asked> take(std::uint64_t mark);
    /// Whether a question has waited so long that the one who asked may give up.
    bool isImpatient();

    void answer(const Asked& asked, const events::Reply& reply);
    void tellStreams(const events::Reply& reply);

private:
    struct Connection {
        Descriptor socket;
        bool isStream = false;
        bool isHanging = false; // on purpose
        bool isBehind = false;  // it could not take the last news
    };

    void run();
    void accept();
    bool receive(std::uint64_t id);
    void ask(std::uint64_t connection, const events::Request& request);
    bool send(Connection& connection, const events::Reply& reply);
    void sendMissed(std::uint64_t id);

    const std::string volume_;
    FolderWatch& watch_;
    const Descriptor signals_;
    const Descriptor wake_;
    Descriptor listener_;
    std::uint64_t streamFault_ = 0; // the thread's

    std::mutex lock_;
    std::map<std::uint64_t, Connection> connections_;
    std::uint64_t lastConnection_ = 0;
    std::vector<Asked> asked_;
    events::Reply lastNews_;
    bool ends_ = false;
    std::thread thread_;
};

} // namespace platform::fseventsd
