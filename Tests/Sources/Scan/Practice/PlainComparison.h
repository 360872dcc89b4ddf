#pragma once

#include <map>
#include <string>

/// In what two folders differ, by the path from there on: "added", "removed", "modified", and "metadata" for files that
/// were stored anew with the same contents. Every item is read in both; slow, and simple enough to be believed.
std::map<std::string, std::string> plainComparison(const std::string& older, const std::string& newer);
