#include "bl/core/init_mode.h"
#include "product_detector_fixture.h"
#include "tuva/host/registry_notifier.h"

namespace bl::partner {
namespace {

using namespace vx_product;
using enum InstallState;
using product_platform::IPostMigrateEvent;
using testing::Each;
using testing::ElementsAre;
using testing::Pair;

struct ProductDetectorThreadsTest : ProductDetectorFixture {
    ProductDetectorThreadsTest() {
        Put<tuva::IRegistryChangeNotifier>(tuva::Make<host::RegistryChangeNotifier>());
    }
    // GetState needs the lock that an announcing thread holds until it has finished.
    void AwaitIdle() {
        InstallState state;
        EXPECT_EQ(Detector()->GetState(id::Hux, state), tuva::sOk);
        Settle();
    }
};

TEST_F(ProductDetectorThreadsTest, AnnouncesChangesOfTheRegistry) {
    EXPECT_EQ(Detector()->Subscribe(listener.get()), tuva::sOk);
    for (int installation = 0; installation < 2; ++installation) {
        machine.registry().Create(KeyOf(id::Tarq2));
        while (listener->Take(1).back().second != Installed) continue;  // a removal may be announced twice
        AwaitIdle();
        machine.registry().SetText(KeyOf(id::Tarq2), u"Product", u"");
        EXPECT_THAT(listener->Take(1), Each(Pair(id::Tarq2, Installed)));
        machine.registry().Delete(KeyOf(id::Tarq2));
        while (listener->Take(1).back().second != NotInstalled) continue;
    }
}

TEST_F(ProductDetectorThreadsTest, AnnouncesInstalledProductsAfterAMigration) {
    for (const id product : {id::Tarq2, id::Mirl1}) machine.registry().Create(KeyOf(product));
    const auto announced = ElementsAre(Pair(id::Tarq2, Installed), Pair(id::Mirl1, Installed));

    // The wait thread ends by itself, without consuming the stop signal.
    machine.Fail("ResetEvent", {.error = winapi::ERROR_INVALID_HANDLE, .call = 2});
    EXPECT_EQ(Detector()->Subscribe(listener.get()), tuva::sOk);
    Fire(&IPostMigrateEvent::OnPostMigrate);
    EXPECT_THAT(listener->Take(2), announced);
    EXPECT_EQ(Detector()->Unsubscribe(listener.get()), tuva::sOk);

    EXPECT_EQ(Detector()->Subscribe(listener.get()), tuva::sOk);  // the event is still signaled
    EXPECT_THAT(listener->Take(2), announced);
    AwaitIdle();
    Fire(&IPostMigrateEvent::OnPostMigrate);
    EXPECT_THAT(listener->Take(2), announced);
}

}  // namespace
}  // namespace bl::partner
