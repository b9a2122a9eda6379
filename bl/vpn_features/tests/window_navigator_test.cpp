/*
 * Checks the navigator with a simulated clock and fake user interfaces. The fixture publishes a
 * fake session registry before it registers the logic, and the tests then send requests through
 * the published interface. Each fake interface appends the numbers of the windows it was asked for
 * to a string, so the string shows both delivery and order. The registry counts how often it is
 * asked, which lets the tests measure the length of a wait in questions.
 */
#include "bl/vpn_features/window_navigator.h"

#include "bl/notifications/ui_sessions.h"
#include "testing/logic_test.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kUiWindowNavigator;

namespace {

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using testing::HasSubstr;
using tuva::result_t;

struct Ui final : tuva::Implements<IUiWindowNavigator> {
    result_t NavigateTo(UiWindow window) override {
        opened += std::to_string(static_cast<std::uint32_t>(window));
        return result;
    }
    std::string opened;
    result_t result = tuva::sOk;
};

struct Uis final : tuva::Implements<IUiServiceLocatorProvider> {
    result_t GetLocators(tuva::InterfaceId, std::uint32_t, tuva::vector_t<UiServiceLocator>& all) override {
        ++questions;
        all = locators;
        // An empty registry answers with a configurable error, because the error decides whether
        // the navigator waits or gives up.
        return all.empty() ? withoutAny : tuva::sOk;
    }
    result_t Register(UiSessionId ui, tuva::IServiceLocator* locator) override {
        return locators.push_back({ui, tuva::InterfacePtr(locator)}), tuva::sOk;
    }
    result_t Unregister(UiSessionId) override { return tuva::eNotImplemented; }

    tuva::vector_t<UiServiceLocator> locators;
    result_t withoutAny = tuva::eNotFound;
    int questions = 0;
};

struct WindowNavigatorTest : LogicTest {
    WindowNavigatorTest() {
        Put<IUiServiceLocatorProvider>(uis);
        Register(kUiWindowNavigator);
    }
    void Open(std::uint32_t window) {
        EXPECT_EQ(Get<IUiWindowNavigator>()->NavigateTo(UiWindow{window}), tuva::sOk);
        Settle();
    }
    tuva::InterfacePtr<Ui> AddUi(bool withWindows = true) {
        const auto services = tuva::Make<host::ServiceLocator>();
        const auto ui = tuva::Make<Ui>();
        if (withWindows) services->Add(tuva::InterfacePtr<IUiWindowNavigator>(ui));
        tuva::Check(uis->Register(UiSessionId::Any, services.get()));
        return ui;
    }
    int QuestionsAfter(int pauses) {
        while (pauses-- > 0) Advance(100ms);
        // Resets the counter for the next measurement. The result includes the question that
        // `Open` caused before the first pause.
        return std::exchange(uis->questions, 0);
    }

    const tuva::InterfacePtr<Uis> uis = tuva::Make<Uis>();
};

TEST_F(WindowNavigatorTest, ForwardsWaitingRequestsInOrderToEveryUserInterface) {
    uis->withoutAny = tuva::eInterfaceNotSupported;
    Open(2);
    Open(5);
    // The second one lacks the window interface, so it must be skipped without keeping the third
    // from being served.
    const auto first = AddUi(), without = AddUi(false), last = AddUi();
    first->result = tuva::eAccessDenied;
    Advance(100ms);
    Open(1);
    EXPECT_EQ(first->opened + " " + last->opened, "251 251");
    EXPECT_THAT(Traces(), HasSubstr("unknown window navigate error"));
    EXPECT_THAT(Traces(), HasSubstr("GetSessionInterfaces: Failed to get interface -  "));
}

TEST_F(WindowNavigatorTest, WaitsOneMinuteAndTwiceAsLongInAutomatedTests) {
    Open(1);
    // One question comes at once and 599 follow after pauses. The ten spare pauses show that the
    // questions stop.
    EXPECT_EQ(QuestionsAfter(610), 600);
    environment->Set(u"AutotestFacadeAssembly", u"x");
    Open(1);
    EXPECT_EQ(QuestionsAfter(1210), 1200);
    // This error doesn't mean that the user interface is missing, so one question ends the wait.
    uis->withoutAny = tuva::eAccessDenied;
    Open(1);
    EXPECT_EQ(QuestionsAfter(2), 1);
}

TEST_F(WindowNavigatorTest, StopsWaitingWhenTheProductStops) {
    Open(1);
    Open(2);
    stopping = true;
    // One question came from the first `Open`. After the stop, the first request asks once more
    // and gives up, then the second asks once and gives up.
    EXPECT_EQ(QuestionsAfter(5), 3);
}

}  // namespace
}  // namespace bl::vpn_features
