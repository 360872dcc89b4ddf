#pragma once

#include <functional>

/// Runs `body` in a child process that is an ordinary user's, whoever runs the test, with the machine's programs at
/// hand. What it expects in vain fails the test.
void asOrdinaryUser(const std::function<void()>& body);
