#include "bl/core/lifecycle.h"
#include "bl/core/tm_events.h"
#include "bl/migration/windows_refresh.h"
#include "bl/product/crypto_helper_provider.h"
#include "bl/product/password_crypt.h"
#include "bl/product/remote_api.h"
#include "ostrel/record_table.h"
#include "testing/schedule_test.h"
#include "winapi/machine/registry.h"

namespace bl::product {

extern const product_platform::LogicRegistryRecord kCryptoHelperProvider, kExpandPathFieldsInSettings,
    kOstRemoteApi;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using tuva::result_t;

using OstRemoteApiTest = vesp::ScheduleTest;

TEST_F(OstRemoteApiTest, ReturnsAnErrorWithoutTheOlderFramework) {
    Register(kOstRemoteApi);
    EXPECT_NE(Get<IOstRemoteApi>()->GetApi()->GetProcessId, nullptr);

    Restart();
    ost::SetRoot(nullptr);
    std::uint32_t processId = 0;
    EXPECT_EQ(Code(Get<IOstRemoteApi>()->GetProcessId(framework->root(), processId)), 0x8000006B);
}

// --- Crypto helper provider ---------------------------------------------------------------------------

struct Neighbours final
    : tuva::Implements<IBl, IRestoreAfterWindowsRefresh, ICryptoHelperService, tuva::INumberedValueStore,
                       tuva::ISecureStorageControl, tuva::IShutdown> {
    void GetStartKind(StartupType& kind) override { kind = startKind; }
    bool IsInitMode() override { return false; }
    bool IsStartAfterReboot() override { return false; }
    bool IsStopping() override { return false; }

    result_t Restore() override { return calls.emplace_back("restore"), restored; }
    result_t CreateService(void** slot) override { return *slot = this, tuva::eNotFound; }

    result_t Get(std::uint32_t, tuva::vector_t<std::uint8_t>&) override { return tuva::eNotFound; }
    result_t Set(std::uint32_t, std::span<const std::uint8_t>) override { return tuva::sOk; }
    result_t RestoreItems(const tuva::vector_t<tuva::string16_t>&, bool) override { return tuva::sOk; }
    result_t PrepareToStop() override { return calls.emplace_back("prepare"), tuva::sOk; }
    result_t Shutdown() override { return calls.emplace_back("shut down"), tuva::sOk; }

    StartupType startKind = StartupType::FirstStartAfterReboot;
    result_t restored = tuva::sOk;
    std::vector<std::string> calls;
};

struct CryptoHelperProviderTest : vesp::LogicTest {
    CryptoHelperProviderTest() {
        Put<IBl>(neighbours);
        Put<IRestoreAfterWindowsRefresh>(neighbours);
        Put<ICryptoHelperService>(neighbours);
        Register(kCryptoHelperProvider);
    }
    // Returns whether settings were restored.
    bool LiveOnce() {
        neighbours->calls.clear();
        Fire(&IProductReadyEvent::OnProductReady);
        Fire(&IProductReadyEvent::OnProductReady);
        const bool restored = Get<ICryptoHelperProvider>()->IsRefreshRestoreDone();
        Fire(&IBeforeGoingToStopEvent::OnBeforeGoingToStop);
        Restart();
        return restored;
    }

    const tuva::InterfacePtr<Neighbours> neighbours = tuva::Make<Neighbours>();
};

TEST_F(CryptoHelperProviderTest, RestoresSettingsOnceAfterAReboot) {
    EXPECT_FALSE(LiveOnce());
    EXPECT_THAT(neighbours->calls, testing::IsEmpty());
    EXPECT_THAT(Traces(), testing::HasSubstr("Secure storage is not available"));

    Put<tuva::INumberedValueStore>(neighbours);
    EXPECT_TRUE(LiveOnce());
    EXPECT_THAT(neighbours->calls, ElementsAre("restore", "prepare", "shut down"));
    neighbours->restored = tuva::sFalse;
    EXPECT_FALSE(LiveOnce());
    neighbours->startKind = StartupType::NotFirstStartInSession;
    EXPECT_FALSE(LiveOnce());
    EXPECT_THAT(neighbours->calls, ElementsAre("prepare", "shut down"));
}

TEST_F(CryptoHelperProviderTest, HandlesOnlyRequestsForItsOwnService) {
    const auto hub = Hub<ITmServiceRequestEvent>();
    void* slot = nullptr;
    const auto ask = [&](std::string_view service) {
        return hub->FirstAnswer([](ost::error_t) { return true; }, &ITmServiceRequestEvent::OnServiceRequest,
                                service, &slot);
    };
    EXPECT_EQ(ask("cryptohelperservice"), ost::eNotHandled);
    EXPECT_EQ(slot, nullptr);
    EXPECT_EQ(ask("CryptoHelperService"), ost::eNotFound);
    EXPECT_EQ(slot, neighbours.get());
}

// --- Paths in settings --------------------------------------------------------------------------------

struct Folder : ost::Record<Folder, 0x7E5701> {
    ost::Path<ost::String> path{u"%Data%\\a"};
    std::uint32_t size = 0;
    ost::Path<ost::String> afterPlain{u"%Data%"};
    OST_RECORD(Folder, path, size, afterPlain)
};
struct Job : ost::Record<Job, 0x7E5702, 0, Folder> {
    tuva::vector_t<Folder> list{Folder()};
    ost::SerializablePtr none, held{std::make_unique<Folder>()};
    Folder inner;
    ost::Path<tuva::string16_t> tooLong, wide{u"%Data%\\b"};
    ost::Path<tuva::string8_t> narrow{"%Data%\\ü"};
    OST_RECORD(Job, list, none, held, inner, tooLong, wide, narrow)
};

using ExpandPathFieldsTest = vesp::ScheduleTest;

TEST_F(ExpandPathFieldsTest, ExpandsPathsBeforeATaskRuns) {
    Register(kExpandPathFieldsInSettings);
    machine.registry().SetText(u"HKLM\\SOFTWARE\\Product\\environment", u"Data", u"C:\\D");
    Job job;
    job.tooLong.assign(65536, u'x');
    const auto customize = [&](ost::CustomizeReason reason) {
        Fire(&ICustomizeSettingsEvent::OnCustomizeSettings, "Job", job, 0, reason, nullptr);
    };
    customize(ost::CustomizeReason::SettingsChange);
    EXPECT_EQ(job.path, u"%Data%\\a");

    customize(ost::CustomizeReason::Run);
    for (const Folder* folder : {static_cast<Folder*>(&job), job.held.As<Folder>(), &job.inner}) {
        EXPECT_EQ(folder->path, u"C:\\D\\a");
        EXPECT_EQ(folder->afterPlain, u"%Data%");
    }
    EXPECT_EQ(job.list[0].path, u"%Data%\\a");
    EXPECT_EQ(job.tooLong.size(), 65536u);
    EXPECT_EQ(job.wide, u"C:\\D\\b");
    EXPECT_EQ(job.narrow, "C:\\D\\ü");
}

}  // namespace
}  // namespace bl::product
