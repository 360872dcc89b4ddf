/*
 * Gives the code for events one shared logger named "events".
 */
#pragma once

#include "Platform/Foundation/Log.h"

namespace platform::events {

inline const Log log("events");

} // namespace platform::events
