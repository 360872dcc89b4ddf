/*
 * Gives all code of the service one shared log object.
 */
#pragma once

#include "Platform/Foundation/Log.h"

namespace platform::fseventsd {

inline const Log log("fseventsd");

} // namespace platform::fseventsd
