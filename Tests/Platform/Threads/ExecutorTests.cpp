#include "Platform/Threads/Executor.h"

#include <gtest/gtest.h>
