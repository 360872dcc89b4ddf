#pragma once

#include "Platform/Services/Bus.h"
#include "Tests/Support/TestFolder.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// A message bus of a test's own, which this process takes for the system's and the user's as long as this lives, with
/// one participant that answers to all the names it is given.
class PracticeBus {
public:
    using Answer = std::function<int(sd_bus_message* call)>;

    /// `answers`: by the names of the methods.
    PracticeBus(std::vector<std::string> names, std::map<std::string, Answer> answers);
    ~PracticeBus();
    PracticeBus(const PracticeBus&) = delete;
    PracticeBus& operator=(const PracticeBus&) = delete;

    void emit(const char* object, const char* interface, const char* signal, bool value);

private:
    void serve();

    std::string address_;
    pid_t daemon_ = 0;
    std::unique_ptr<TestVariable> system_;
    std::unique_ptr<TestVariable> user_;
    std::map<std::string, Answer> answers_;
    platform::bus::Connection bus_;
    std::mutex lock_; // of the connection
    bool isEnding_ = false;
    std::thread thread_;
};
