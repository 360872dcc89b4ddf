#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <limits>
#include <string>

/// What the benchmarks share: two ways of doing the same job take turns, and the faster run of each counts, so that
/// whatever else the machine does meanwhile weighs on both.
namespace measure {

class Stopwatch {
public:
    double seconds() const { return std::chrono::duration<double>(Clock::now() - start_).count(); }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point start_ = Clock::now();
};

inline double secondsFor(const std::function<void()>& job)
{
    const Stopwatch watch;
    job();
    return watch.seconds();
}

/// Does the job once and answers how many seconds it took, without what it had to prepare.
using Job = std::function<double()>;

struct Side {
    std::string name;
    Job job;
};

inline void print(const std::string& name, double seconds, double amount, const std::string& unit)
{
    std::printf("%-44s %9.3f s %14.0f %s a second\n", name.c_str(), seconds, amount / seconds, unit.c_str());
    std::fflush(stdout);
}

/// Prints what both took for an amount of work and, as the last line, "NAME ratio R": above 1, `ours` is ahead.
inline void compare(const std::string& name, const Side& ours, const Side& other, double amount,
    const std::string& unit, int rounds = 3)
{
    double best = std::numeric_limits<double>::max();
    double otherBest = best;
    for (int round = 0; round < rounds; ++round) {
        best = std::min(best, ours.job());
        otherBest = std::min(otherBest, other.job());
    }
    print(ours.name, best, amount, unit);
    print(other.name, otherBest, amount, unit);
    std::printf("%s ratio %.2f\n", name.c_str(), otherBest / best);
}

} // namespace measure
