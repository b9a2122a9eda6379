#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/system.h"

// A machine that must have no open handles at the end, and its traces.
struct MachineFixture : testing::Test {
    MachineFixture() { tuva::InstallModuleTracer(tracer); }
    ~MachineFixture() override {
        tuva::InstallModuleTracer(nullptr);
        EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
    }
    static constexpr std::pair<winapi::DWORD, winapi::DWORD> kSmbios{0x52534D42, 0};

    winapi::Machine machine;
    const tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>();
};
