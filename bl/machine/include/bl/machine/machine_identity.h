// Computes an ID that is unique to this machine, such as "{FFFF2A6C-0D5B-9E41-77C3-18B0E4D95F02}". Its first
// four digits show its source: FFFF for hardware, F2F2 for a virtual machine, F1F1 for a random ID.
#pragma once

#include "tuva/string.h"
#include "tuva/trace.h"

// Reads the hardware on each call, and never returns an empty text. IMachineId keeps the product's own ID.
tuva::string8_t ComputeMachineId(tuva::ITracer* tracer);
bool IsHardwareDerivedMachineId(std::string_view id);

struct SerialQuality {
    double entropy = 0;
    double clusterDensity = 0;
};
// Both return false for texts that look like fillers.
bool EvaluateSerialQuality(std::string_view serial, SerialQuality& quality);
bool IsSerialUsable(tuva::ITracer* tracer, std::string_view serial);
