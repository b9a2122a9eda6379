// Events that the host adds to the product's reports.
#pragma once

#include "tuva/structure.h"

namespace tuva {

struct ReportHeader {
    std::uint32_t eventId = 0;
    std::uint32_t kind = 0;
    std::uint32_t reserved1 = 0, reserved2 = 0;
    DateTime time;
    string16_t text1, text2;
};

struct NotificationReport : ReportHeader {
    TUVA_RECORD(NotificationReport, 0x446C8F9D, eventId, kind, reserved1, reserved2, time, text1, text2)
};

struct LoginReport : ReportHeader {
    string16_t login;
    TUVA_RECORD(LoginReport, 0x76C01650, eventId, kind, reserved1, reserved2, time, text1, text2, login)
};

struct SystemAuditBaseReport : ReportHeader {
    std::int32_t applicationKind = 0;
    std::uint64_t processId = 0;
    string16_t fileName, directory, moduleText;  // program that caused the event
    string16_t user;
    std::uint32_t initiatorKnown = 0;
    std::uint32_t reserved3 = 0, reserved4 = 0, reserved5 = 0;
    TUVA_RECORD(SystemAuditBaseReport, 0xB55A44EC, eventId, kind, reserved1, reserved2, time, text1, text2,
                applicationKind, processId, fileName, directory, moduleText, user, initiatorKnown, reserved3,
                reserved4, reserved5)
};

struct IEventReportWriter : IObject {
    static constexpr InterfaceId kIid{0x73CB9C49};
    virtual result_t WriteReport(anydescrptr_t report) = 0;
};

// In this host, the first function does nothing, and the others delete all reports.
struct IReportCleaner : IObject {
    static constexpr InterfaceId kIid{0x62D637D8};
    virtual result_t Reserved1(std::uint32_t argument) = 0;
    virtual result_t Clean(std::uint32_t argument) = 0;
    virtual result_t CleanSync(std::uint32_t argument) = 0;
    virtual result_t CleanViews(std::uint32_t argument) = 0;
    virtual result_t CleanAll() = 0;
};

struct IReportDatabase : IObject {
    static constexpr InterfaceId kIid{0x34DE617B};
    virtual result_t GetPath(string16_t& path) = 0;
};

}  // namespace tuva
