#include "tuva/host/manager_errors.h"

#include <gtest/gtest.h>

#include "tuva/host/service_settings.h"
#include "tuva/testing.h"

namespace tuva {
namespace {

TEST(ManagerErrors, ReturnsTheTextOfAHostResult) {
    const std::pair<std::uint32_t, std::string_view> kCases[] = {
        {0x26410001, "Request accepted"},
        {0xA641000A, "Task configuration error"},
        {0xA641000B, "Unknown TaskManager result code"},
        {0xA6420002, "Unknown schedule time"},
        {0x26420001, "Unknown TaskScheduler result code"},
        {0xA6430000, "Unknown SettingsManager result code"},
        {Code(eServiceHasNoSettings), "Service has no settings"},
        {Code(eServiceIsConstant), "Attempt to modify settings declared as constant"},
        {0xA6440037, "Attempt to delete locked service"},
        {0xA644000F, ""},
        {0xA644002F, ""},
        {0xA6440038, ""},
        {0x8000004C, "0x8000004c (Not found)"},
    };
    for (const auto& [code, text] : kCases) EXPECT_EQ(GetHostResultText(Result(code)), text);
}

TEST(ManagerErrors, DescribesWhatFailedAndWhy) {
    const NamedObjectError error("Can't set service settings", u"bl.News", eServiceHasNoSettings);
    EXPECT_EQ(error.GetResultCode(), eUnspecifiedError);
    EXPECT_EQ(error.GetDescription(),
              u"\"Can't set service settings\" 'bl.News': failed, Service has no settings (0xa6440007)");
    EXPECT_EQ(TaskError("Odd", "Scan", Result(0x26410001)).GetDescription(),
              u"\"Odd\" {task 'Scan'}: succeeded, Request accepted (0x26410001)");
    try {
        SetServiceSettings(*Make<testing::Locator>(), u"Updater", UpdaterFacadeSettings());
        ADD_FAILURE();
    } catch (const SerializableObjectError& unknown) {
        EXPECT_TRUE(
            unknown.GetDescription().starts_with(u"\"Can't get metainfo\" {serid:0xea00a27f}: failed"));
    }
}

}  // namespace
}  // namespace tuva
