/*
 * Fills in working defaults for the dependencies that have one: a silent log, the system's clock
 * and sleep, random numbers, a file check and a thread starter. The shared pointers, `backupList`
 * and `onStop` stay empty until whoever builds the scanner sets them.
 */
#include "Sources/Scanner/ScannerServices.h"

#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/MachineRoot.h"
#include "Platform/Language/Settings.h"
#include "Sources/Backups/Disks/MountedBackups.h"
#include "Sources/Base/BlockingWork.h"

#include <chrono>
#include <random>
#include <thread>

namespace corvane {

ScannerServices::ScannerServices()
    : log([](PipelineLogLevel, const LogText&) {}),
      names([](platform::Time date) { return MountedBackups::folderName(date); }),
      now(platform::Time::now),
      random([](std::int64_t end) {
          thread_local std::mt19937_64 generator{std::random_device()()}; // not a capture: copies would repeat it
          // The distribution includes both ends, hence `end - 1`: for an `end` of 3 it yields 0, 1
          // or 2. `end` must be at least 1.
          return std::uniform_int_distribution<std::int64_t>(0, end - 1)(generator);
      }),
      networkAvailable([] { return true; }),
      deviceExists([](const std::string& device) { return platform::files::exists(platform::machine::path(device)); }),
      spawn([](platform::Action action) {
          BlockingWork::startThread(platform::Settings::shared().bundleIdentifier + ".backfill.attach",
              platform::Quality::utility, std::move(action));
      }),
      sleepFor([](double seconds) { std::this_thread::sleep_for(std::chrono::duration<double>(seconds)); })
{}

} // namespace corvane
