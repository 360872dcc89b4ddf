/*
 * Checks that floorSeconds rounds downwards, so -0.1 gives -1, stops at the 64-bit limits and
 * turns NaN into 0.
 */
#include "Platform/Foundation/Time.h"

#include <gtest/gtest.h>
#include <limits>

using platform::Time;

TEST(TimeTest, WholeSecondsAreRoundedDownAndKeptWithin64Bits)
{
    EXPECT_EQ(Time{1.9}.floorSeconds(), 1);
    EXPECT_EQ(Time{-0.1}.floorSeconds(), -1);
    EXPECT_EQ(Time{1e300}.floorSeconds(), INT64_MAX);
    EXPECT_EQ(Time{-1e300}.floorSeconds(), INT64_MIN);
    EXPECT_EQ(Time{std::numeric_limits<double>::quiet_NaN()}.floorSeconds(), 0);
}
