#pragma once

#include <cstdint>
#include <optional>
#include <string>

/// The sentences of the backup report. Where a destination has no name, they speak of "the backup disk".
namespace corvane::BackupHealth::texts {

using Name = std::optional<std::string>;

std::string unreadable();
std::string noDestination();

std::string neverCompleted(const Name& name);
std::string firstIsRunning(const Name& name);
std::string firstTakesLong(const Name& name, const std::string& agoFirstAttempt);

std::string attemptsFailed(std::int64_t attempts, const Name& name, const std::string& ago);
std::string lastBackup(const std::string& ago, const Name& name);
std::string lastBackupWhileRunning(const std::string& ago, const Name& name);
std::string lastBackupNotConnected(const std::string& ago, const Name& name);

} // namespace corvane::BackupHealth::texts
