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

/// Prints "NAME ratio R": above 1, our side is ahead. A benchmark's last line is the ratio that counts all its work.
inline void printRatio(const std::string& name, double ourSeconds, double otherSeconds)
{
    std::printf("%s ratio %.2f\n", name.c_str(), otherSeconds / ourSeconds);
}

/// The seconds of each side's fastest run.
struct Fastest {
    double ours = std::numeric_limits<double>::max();
    double other = std::numeric_limits<double>::max();
};

inline Fastest takeTurns(const Job& ours, const Job& other, int rounds = 3)
{
    Fastest fastest;
    for (int round = 0; round < rounds; ++round) {
        fastest.ours = std::min(fastest.ours, ours());
        fastest.other = std::min(fastest.other, other());
    }
    return fastest;
}

/// Prints what both took for the same amount of work, then their ratio.
inline Fastest compare(const std::string& name, const Side& ours, const Side& other, double amount,
    const std::string& unit, int rounds = 3)
{
    const Fastest fastest = takeTurns(ours.job, other.job, rounds);
    print(ours.name, fastest.ours, amount, unit);
    print(other.name, fastest.other, amount, unit);
    printRatio(name, fastest.ours, fastest.other);
    return fastest;
}

} // namespace measure
