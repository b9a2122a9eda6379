// A text that tells this machine from all others: "{FFFF2A6C-0D5B-9E41-77C3-18B0E4D95F02}". Its first four
// digits say what it was made of: FFFF hardware, F2F2 a virtual machine's account, F1F1 chance.
#pragma once

#include "tuva/string.h"
#include "tuva/trace.h"

// Asks the hardware anew, and never answers an empty text. The product's own id is kept by IMachineId.
tuva::string8_t ComputeMachineId(tuva::ITracer* tracer);
bool IsHardwareDerivedMachineId(std::string_view id);

struct SerialQuality {
    double entropy = 0;
    double clusterDensity = 0;
};
// False for texts that many makers put in place of a serial number.
bool EvaluateSerialQuality(std::string_view serial, SerialQuality& quality);
bool IsSerialUsable(tuva::ITracer* tracer, std::string_view serial);
