#include "bl/core/reboot_manager.h"
#include "host/framework/documents.h"
#include "host/statistics/page_heap.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace bl::statistics {

extern const product_platform::LogicRegistryRecord kApplicationVerifierController;

namespace {

using namespace product_platform;
using Setting = host::PageHeap::Setting;

struct RunInfo final : tuva::Implements<IProductRunInfo> {
    void GetStartInfo(bool&, StartupType&) override {}
    std::uint32_t GetRebootsSinceInstall() override { return reboots; }
    void SetRebootsSinceInstall(std::uint32_t count) override { reboots = count; }
    std::uint32_t GetRebootsInUserMode() override { return 0; }
    void SetRebootsInUserMode(std::uint32_t) override {}
    std::uint32_t IncrementRebootsInUserMode() override { return 0; }
    void GetFirstStartInUserMode(tuva::DateTime&) override {}
    void SetFirstStartInUserMode(tuva::DateTime) override {}
    std::uint32_t reboots = 0;
};

using ApplicationVerifierTest = vesp::LogicTest;

TEST_F(ApplicationVerifierTest, EnablesPageHeapOnlyOnSelectedMachines) {
    const auto runInfo = tuva::Make<RunInfo>();
    Put<IProductRunInfo>(runInfo);
    Register(kApplicationVerifierController);

    const auto now = static_cast<std::uint32_t>(tuva::DateTime::Now().ToEpochSeconds());
    const auto block = [](std::uint32_t until, const std::string& percent) {
        return "<AppVerifierSpecialUpdatableParams PageHeapRandomProbability='30' UntilPeriod='" +
               std::to_string(until) + "' ProbabilityPercent='" + percent + "'/>";
    };
    constexpr char16_t kOnePercent[] = u"{00000001-0000-0000-0000-000000000064}";
    const Setting on{now, 30}, off{};
    const std::tuple<std::string, const char16_t*, std::uint32_t, std::optional<Setting>> cases[] = {
        {block(now, "2"), kOnePercent, 3, on},
        {block(now, "1"), kOnePercent, 3, off},
        {block(now, "2"), kOnePercent, 2, off},
        {block(now - 1, "2"), kOnePercent, 3, off},
        {block(now, "1"), u"no id", 3, on},
        {"<AppVerifierSpecialUpdatableParams/>", kOnePercent, 3, off},
        {block(now, "many"), kOnePercent, 3, std::nullopt},
        {"<Other/>", kOnePercent, 3, std::nullopt},
    };
    for (const auto& [settings, pcId, reboots, wanted] : cases) {
        machine.files().Write(u"C:\\settings.xml", "<Settings>" + settings + "</Settings>");
        machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", u"PCID", pcId);
        runInfo->reboots = reboots;
        const auto heap = tuva::Make<host::PageHeap>();
        Put<tuva::IPageHeapControl>(heap);
        Put<tuva::IUpdatableSettingsSource>(tuva::Make<host::UpdatableSettingsSource>(u"C:\\settings.xml"));
        Restart();
        Fire(&IStartupDelayedEvent::OnStartupDelayed);
        EXPECT_EQ(heap->lastSetting(), wanted) << settings << reboots;
    }
}

}  // namespace
}  // namespace bl::statistics
