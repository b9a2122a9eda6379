/*
 * Checks how the registry orders, filters and forgets service locators through its public
 * interface. The fixture registers it together with an event source for user interface sessions,
 * and the test then switches the active Windows session, fires a disconnect and unregisters by
 * hand. Offering checks the result code and returns the ids in the order the registry gave them.
 */
#include "bl/notifications/questions.h"
#include "bl/notifications/ui_sessions.h"
#include "testing/logic_test.h"
#include "winapi/machine/accounts.h"

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kUiServiceLocatorRegistry;

namespace {

using namespace product_platform;
using testing::ElementsAre;

constexpr UiSessionId kFirst = MakeUiSessionId(1, 100), kSecond = MakeUiSessionId(2, 200);

struct RegistryTest : vesp::LogicTest {
    RegistryTest() {
        PutEvents<IUiSessionEvents>();
        Register(kUiServiceLocatorRegistry);
        registry = Get<IUiServiceLocatorProvider>();
    }
    std::vector<UiSessionId> Offering(tuva::InterfaceId iid, tuva::result_t expected = tuva::sOk) {
        tuva::vector_t<UiServiceLocator> found;
        EXPECT_EQ(registry->GetLocators(iid, 0, found), expected);
        std::vector<UiSessionId> ids;
        for (const UiServiceLocator& ui : found) ids.push_back(ui.ui);
        return ids;
    }

    tuva::InterfacePtr<IUiServiceLocatorProvider> registry;
};

TEST_F(RegistryTest, ListsLocatorsOfTheActiveSessionFirst) {
    Offering(tuva::ITimer::kIid, tuva::eNotFound);
    machine.accounts().AddUser(u"Other");
    machine.accounts().LogOn(u"Other", 2);
    machine.accounts().SetConnected(1, false);
    // kFirst goes in first although its session is disconnected by now, so the expected order
    // kSecond, kFirst can't come from the order of registration.
    for (const UiSessionId ui : {kFirst, kSecond})
        EXPECT_EQ(registry->Register(ui, locator.get()), tuva::sOk);
    EXPECT_THAT(Offering(tuva::ITimer::kIid), ElementsAre(kSecond, kFirst));
    machine.accounts().SetConnected(1, true);
    EXPECT_THAT(Offering(tuva::ITimer::kIid), ElementsAre(kFirst, kSecond));
    // Locators are registered but none offers this interface, which is told apart from the
    // eNotFound of an empty registry.
    Offering(IActionRequestResolver::kIid, tuva::eInterfaceNotSupported);

    Fire(&IUiSessionEvents::OnUiDisconnected, UiSessionInfo{.uiProcessId = 100, .guiId = kFirst});
    EXPECT_THAT(Offering(tuva::ITimer::kIid), ElementsAre(kSecond));
    // The disconnect has already removed it.
    EXPECT_EQ(registry->Unregister(kFirst), tuva::eNotFound);
    EXPECT_EQ(registry->Unregister(kSecond), tuva::sOk);
    Offering(tuva::ITimer::kIid, tuva::eNotFound);
}

}  // namespace
}  // namespace bl::notifications
