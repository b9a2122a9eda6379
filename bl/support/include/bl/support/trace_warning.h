// Warns users that traces are enabled, because they slow the product down and fill the disk.
#pragma once

#include "tuva/object.h"
#include "tuva/structure.h"

namespace support_tools {

struct TracesWarningParams {
    TUVA_RECORD(TracesWarningParams, 0x84038CC5)
};

struct ITraceWarningNotification : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x23A148D8};
    // If true, warnings are written to the reports instead of shown as balloons.
    virtual void SetWriteReportMode(bool writeReport) = 0;
};

}  // namespace support_tools
