#include "bl/core/lifecycle.h"
#include "host/partner/installation.h"
#include "installed_products.h"
#include "product_detector_fixture.h"

namespace bl::partner {
namespace {

using namespace product_platform;
using namespace std::chrono_literals;
using namespace vx_product;
using enum InstallState;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::uint32_t kInstallFinished = 0x1C5F9AF5;

// Lets tests report registry changes.
struct Notifier final : tuva::Implements<tuva::IRegistryChangeNotifier> {
    struct Watched final : tuva::Implements<tuva::IRegistryWatch> {
        std::shared_ptr<std::function<void()>> callback;
    };
    result_t Watch(InterfacePtr<tuva::IRegistryWatch>& watch, winapi::HKEY, bool subtree, std::uint32_t,
                   std::function<void()> callback) override {
        const auto watched = tuva::Make<Watched>();
        watched->callback = std::make_shared<std::function<void()>>(std::move(callback));
        (subtree ? lastProduct : upgradeCodes) = watched->callback;
        watch = watched;
        return tuva::sOk;
    }
    result_t Unwatch(tuva::IRegistryWatch*) override { return tuva::eNotImplemented; }

    std::weak_ptr<std::function<void()>> upgradeCodes, lastProduct;
};

struct ProductDetectorTest : ProductDetectorFixture {
    ProductDetectorTest() {
        Put<tuva::IRegistryChangeNotifier>(notifier);
        for (const id product : {id::Hux, id::Velto, id::Marlo}) {  // without upgrade-code keys or results
            host::partner::Install(world, product);
            machine.registry().Delete(KeyOf(product));
            SetResult(product, u"");
        }
        machine.registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\environment", u"InstallResult",
                                   u"0");
    }

    static void SetResult(id product, std::u16string_view result) {
        host::partner::SetProductValue(product, u"InstallResult", result);
    }
    InstallState StateOf(id product) {
        InstallState state = Invalid;
        EXPECT_EQ(Detector()->GetState(product, state), tuva::sOk);
        return state;
    }
    int CountStatistics() {
        for (const auto& event : usage->Take()) {
            EXPECT_THAT(event, testing::FieldsAre(u"Vpn", u"4", u"4", u"", testing::_));
            EXPECT_THAT(tuva::Cast<InstalledStatistics>(event.data),
                        testing::FieldsAre("funnel", "", "Silent.VPNInstalled"));
            ++statistics;
        }
        return statistics;
    }
    void Listen() { EXPECT_EQ(Detector()->Subscribe(listener.get()), tuva::sOk); }
    std::vector<Change> Tell(const std::weak_ptr<std::function<void()>>& watcher) {
        (*watcher.lock())();
        Settle();
        return listener->Take();
    }
    std::vector<Change> Install(id product) {
        machine.registry().Create(KeyOf(product));
        return Tell(notifier->upgradeCodes);
    }
    std::vector<Change> Remove(id product) {
        machine.registry().Delete(KeyOf(product));
        return Tell(notifier->upgradeCodes);
    }
    void MakeUnreadable(id product) {
        const std::u16string_view code = kProducts[IndexOf(product)].upgradeCode;
        machine.Fail("RegOpenKeyExW",
                     {.error = winapi::ERROR_ACCESS_DENIED, .about = {code.begin(), code.end()}});
    }

    const InterfacePtr<Notifier> notifier = tuva::Make<Notifier>();
    host::World world;
    int statistics = 0;
};

TEST_F(ProductDetectorTest, DetectsInstalledProductsByTheirKeyAndResult) {
    SetResult(id::Hux, u"0");
    SetResult(id::Velto, u"1603");
    SetResult(id::Marlo, u"0");
    for (const id product : {id::Hux, id::Tarq2, id::Mirl1, id::Vesp, id::Velto, id::Yorv})
        machine.registry().Create(KeyOf(product));
    std::vector<InstallState> states;
    for (const Product& product : kProducts) states.push_back(StateOf(product.id));
    EXPECT_THAT(states, ElementsAre(Installed, Installed, Installed, Installed, WaitingToInstall,
                                    WaitingToInstall, NotInstalled, NotInstalled));
    EXPECT_THAT(Traces(), HasSubstr("Velto (0x4) state is WaitingToInstall (0x2)"));
}

TEST_F(ProductDetectorTest, RetriesProductsThatCannotBeQueried) {
    SetResult(id::Hux, u"0");
    machine.registry().Create(KeyOf(id::Hux));
    machine.Fail("LoadLibraryExW", {.error = winapi::ERROR_ACCESS_DENIED, .about = "Hux"});
    Listen();
    EXPECT_EQ(StateOf(id::Hux), WaitingToInstall);
    Advance(5s);
    EXPECT_EQ(StateOf(id::Hux), Installed);
}

TEST_F(ProductDetectorTest, ReportsUnreadableStatesAsFailures) {
    InstallState state = Installed;
    EXPECT_EQ(Detector()->GetState(id{8}, state), tuva::eInvalidArgument);
    MakeUnreadable(id::Hux);
    EXPECT_EQ(Detector()->GetState(id::Hux, state), tuva::eAccessDenied);
    EXPECT_EQ(state, Installed);
    EXPECT_EQ(StateOf(id::Hux), NotInstalled);

    Store("VESPUsageStat", "VESPInstalled", true);
    Restart();
    MakeUnreadable(id::Vesp);
    Fire(&IStartupEvent::OnStartup, true);
    EXPECT_EQ(Stored<bool>("VESPUsageStat", "VESPInstalled"), true);
}

TEST_F(ProductDetectorTest, AnnouncesInstallationsWhenTheyFinish) {
    Listen();
    EXPECT_THAT(Install(id::Hux), IsEmpty());
    EXPECT_EQ(DueIn(kInstallFinished), 5s);
    SetResult(id::Hux, u"3010");
    Advance(5s);
    EXPECT_EQ(StateOf(id::Hux), WaitingToInstall);

    SetResult(id::Hux, u"0");
    Advance(5s);
    EXPECT_THAT(listener->Take(), ElementsAre(Pair(id::Hux, Installed)));
    EXPECT_EQ(DueIn(kInstallFinished), std::nullopt);

    SetResult(id::Hux, u"");
    EXPECT_THAT(Tell(notifier->lastProduct), ElementsAre(Pair(id::Hux, Installed)));  // stays installed
    EXPECT_THAT(Remove(id::Hux), ElementsAre(Pair(id::Hux, NotInstalled)));
}

TEST_F(ProductDetectorTest, AnnouncesInstallationsThatBeganBeforeWatching) {
    machine.registry().Create(KeyOf(id::Hux));
    Listen();
    SetResult(id::Hux, u"0");
    Advance(5s);
    EXPECT_THAT(listener->Take(), ElementsAre(Pair(id::Hux, Installed)));
}

TEST_F(ProductDetectorTest, AnnouncesChangesLaterWhenAKeyIsUnreadable) {
    Listen();
    MakeUnreadable(id::Marlo);
    EXPECT_THAT(Install(id::Mirl1), IsEmpty());
    EXPECT_THAT(Install(id::Tarq2), ElementsAre(Pair(id::Mirl1, Installed), Pair(id::Tarq2, Installed)));
}

TEST_F(ProductDetectorTest, WatchesTheRegistryOnlyWhileItHasSubscribers) {
    MakeUnreadable(id::Hux);
    EXPECT_EQ(Detector()->Subscribe(listener.get()), tuva::eAccessDenied);
    EXPECT_EQ(Detector()->Unsubscribe(listener.get()), tuva::sFalse);

    const auto other = tuva::Make<Listener>();
    Listen();
    EXPECT_EQ(Detector()->Subscribe(listener.get()), tuva::eAlreadyDone);
    EXPECT_EQ(Detector()->Subscribe(other.get()), tuva::sOk);
    EXPECT_EQ(Detector()->Unsubscribe(listener.get()), tuva::sOk);
    EXPECT_FALSE(notifier->upgradeCodes.expired());
    EXPECT_EQ(Detector()->Unsubscribe(other.get()), tuva::sOk);
    EXPECT_TRUE(notifier->upgradeCodes.expired());

    Listen();
    EXPECT_THAT(Install(id::Tarq2), ElementsAre(Pair(id::Tarq2, Installed)));
    Fire(&IGoingToStopEvent::OnGoingToStop);
    EXPECT_TRUE(notifier->upgradeCodes.expired() && notifier->lastProduct.expired());
}

TEST_F(ProductDetectorTest, ReportsTheProductsOwnInstallationOnce) {
    machine.registry().Create(KeyOf(id::Vesp));
    for (int start = 0; start < 2; ++start) {
        Restart();
        Fire(&IStartupEvent::OnStartup, true);
        EXPECT_EQ(CountStatistics(), 1);
    }
    Remove(id::Vesp);
    EXPECT_EQ(Stored<bool>("VESPUsageStat", "VESPInstalled"), false);
    Install(id::Vesp);
    EXPECT_EQ(CountStatistics(), 2);

    Remove(id::Vesp);
    EXPECT_FALSE(Detector().As<IVxProductDetectorSettings>()->SetStatisticsEnabled(false));
    Install(id::Vesp);
    EXPECT_EQ(Stored<bool>("VESPUsageStat", "VESPInstalled"), true);
    EXPECT_EQ(CountStatistics(), 2);
}

}  // namespace
}  // namespace bl::partner
