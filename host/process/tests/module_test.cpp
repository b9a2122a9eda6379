// Tests the library's exported functions, and how the product sets up its logics.
#include "bl/core/lifecycle.h"
#include "testing/product/product_test.h"

namespace host {
namespace {

using tuva::ClassId;
using tuva::InterfacePtr;

// Loads the library directly, beside the fixture's host, so that tests can call its exported
// functions themselves.
struct ModuleTest : ProductTest {
    tuva::result_t GetFactory(std::uint32_t clsid) {
        return module.getObjectFactory(host().locator.get(), ClassId{clsid}, factory.Put());
    }
    const Module module = Module::LoadBesideProgram();
    // Declared after the module and thus destroyed before it, so the factory is released while the
    // module object still exists.
    InterfacePtr<tuva::IObjectFactory> factory;
};

TEST_F(ModuleTest, CreatesItsClassesAndCountsTheirObjects) {
    EXPECT_EQ(GetFactory(0xBAD1BAD1), tuva::eNotImplemented);
    EXPECT_EQ(factory, nullptr);
    EXPECT_EQ(module.canUnload(), tuva::sOk);
    ASSERT_EQ(GetFactory(0x39B33E28), tuva::sOk);
    // The factory itself counts as an object, even before it has created anything.
    EXPECT_EQ(module.canUnload(), tuva::sFalse);

    InterfacePtr<product_platform::IBlCoreService> core;
    EXPECT_EQ(factory->CreateInstance(host().locator.get(), tuva::InterfaceId{7}, core.PutVoid()),
              tuva::eInterfaceNotSupported);
    // An empty locator offers none of the services that the core needs, so the creation has to
    // fail.
    EXPECT_TRUE(Failed(factory->CreateInstance(tuva::Make<ServiceLocator>().get(),
                                               product_platform::IBlCoreService::kIid, core.PutVoid())));
    // Neither failed creation may leave a tracer behind.
    EXPECT_EQ(module.getTracer(), nullptr);
    ASSERT_EQ(
        factory->CreateInstance(host().locator.get(), product_platform::IBlCoreService::kIid, core.PutVoid()),
        tuva::sOk);
    // Released first, to show that the core alone keeps the tracer and the module in use.
    factory.reset();
    EXPECT_NE(module.getTracer(), nullptr);
    EXPECT_EQ(module.canUnload(), tuva::sFalse);
    core.reset();
    EXPECT_EQ(module.getTracer(), nullptr);
    EXPECT_EQ(module.canUnload(), tuva::sOk);
}

TEST_F(ModuleTest, ProvidesHostManagedLogicsOnlyWhileTheProductRuns) {
    constexpr std::uint32_t kPersistentStorage = 0x84F1C407, kScheduler = 0x96227971;
    EXPECT_EQ(GetFactory(kPersistentStorage), tuva::eNotImplemented);
    Start();
    EXPECT_EQ(GetFactory(kPersistentStorage), tuva::sOk);
    // Refused even while the product runs, unlike the persistent storage.
    EXPECT_EQ(GetFactory(kScheduler), tuva::eNotImplemented);
    Run("stop");
    EXPECT_EQ(GetFactory(kPersistentStorage), tuva::eNotImplemented);
}

TEST_F(ModuleTest, SetsUpALogicDuringItsCreation) {
    Start();
    const std::string traces = Traces();
    const auto alerts = traces.find("Created logic ShouldShowAlertLogic");
    ASSERT_NE(alerts, std::string::npos);
    // Each decider has to be created before the logic that asks it. A missing trace fails too,
    // because find then returns npos, the largest possible position.
    for (const char* decider : {"BalloonSilentMode", "DndModeLogic", "GamingMode"})
        EXPECT_LT(traces.find(std::string("Created logic ") + decider), alerts) << decider;
}

}  // namespace
}  // namespace host
