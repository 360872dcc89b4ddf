#pragma once

#include "Examples/PracticeMachine/PracticeMachine.h"

#include <cstdint>
#include <random>
#include <string>
#include <vector>

namespace corvane {

/// Somebody who writes, saves, moves, links, swaps, replaces and deletes documents and folders, now this, now that.
class RandomUser {
public:
    RandomUser(const PracticeMachine& machine, std::uint32_t seed) : machine_(machine), random_(seed) {}

    void work(int steps);

private:
    void doSomething();
    /// The way a program saves: a new file takes the document's name.
    void save(const std::string& document);
    void replaceKind(const std::string& path);
    void changeFolder(const std::string& folder);
    /// The folder goes to another place, and a symbolic link to it takes its name.
    void replaceByLink(const std::string& folder);

    std::vector<std::string> items(bool folders) const;
    std::string anyFolder();
    std::string newPath(const std::string& folder);
    std::string contents();
    std::uint32_t pick(std::size_t count) { return random_() % static_cast<std::uint32_t>(count); }

    const PracticeMachine& machine_;
    std::mt19937 random_;
    int count_ = 0;
};

} // namespace corvane
