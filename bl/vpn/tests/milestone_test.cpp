/*
 * Checks that a watch taken before Set() stays signalled despite an immediate Reset(), while one
 * taken afterwards has to wait.
 */
#include "milestone.h"

#include <gtest/gtest.h>

#include "winapi/machine.h"

namespace bl::vpn {
namespace {

TEST(MilestoneTest, WakesWatchersEvenIfResetImmediately) {
    const winapi::Machine machine;
    Milestone milestone;
    const Milestone::Watched early = milestone.Watch();
    milestone.Reset();
    // Resetting a milestone that wasn't set must not wake its watcher.
    EXPECT_EQ(early->Wait(0), tuva::sFalse);

    milestone.Set();
    milestone.Reset();
    EXPECT_EQ(early->Wait(0), tuva::sOk);
    EXPECT_EQ(milestone.Watch()->Wait(0), tuva::sFalse);
}

}  // namespace
}  // namespace bl::vpn
