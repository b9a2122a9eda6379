/*
 * Checks that the provider turns connections to the task manager into a list of user interfaces
 * with their process, session and user, and into connect and disconnect events. Constructing a
 * GuiClient connects a user interface and destroying it disconnects it. The listener stores the
 * events in order, so a test can compare them with the list that Sessions returns.
 */
#include "bl/notifications/ui_sessions.h"
#include "testing/gui_client.h"
#include "testing/schedule_test.h"
#include "winapi/machine/accounts.h"

namespace bl::product {
extern const product_platform::LogicRegistryRecord kOstRemoteApi;
}

namespace bl::notifications {

extern const product_platform::LogicRegistryRecord kUiSessionsProvider;

namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using vesp::GuiClient;

struct UiSessionsProviderTest : vesp::ScheduleTest {
    struct Listener final : tuva::Implements<IUiSessionEvents> {
        tuva::result_t OnUiConnected(const UiSessionInfo& ui) override {
            return came.push_back(ui), tuva::sOk;
        }
        tuva::result_t OnUiDisconnected(const UiSessionInfo& ui) override {
            return left.push_back(ui), tuva::sOk;
        }
        std::vector<UiSessionInfo> came, left;
    };

    UiSessionsProviderTest() {
        Register(product::kOstRemoteApi);
        Register(kUiSessionsProvider);
        Subscribe<IUiSessionEvents>(listener.get());
    }
    tuva::vector_t<UiSessionInfo> Sessions() {
        // Starts with one blank entry, so IsEmpty fails if the provider only appends.
        tuva::vector_t<UiSessionInfo> sessions(1);
        EXPECT_EQ(Get<pp::IUiSessionsProvider>()->GetUiSessions(sessions), tuva::sOk);
        return sessions;
    }

    const tuva::InterfacePtr<Listener> listener = tuva::Make<Listener>();
};

TEST_F(UiSessionsProviderTest, ListsUserInterfacesWithTheirSessionAndUser) {
    const std::string user = machine.accounts().Find(u"User")->sid,
                      other = machine.accounts().AddUser(u"Other");
    machine.accounts().LogOn(u"Other", 2);
    EXPECT_THAT(Sessions(), IsEmpty());

    // Optional, so that the test can disconnect this client before the other one.
    std::optional<GuiClient> first(std::in_place, *taskManager, 2);
    GuiClient second(*taskManager, 1);
    const auto isFirst = FieldsAre(first->pid, MakeUiSessionId(2, first->pid), other.c_str());
    const auto isSecond = FieldsAre(second.pid, MakeUiSessionId(1, second.pid), user.c_str());
    // Reports the second client as connected once more; the list and the events must still hold it
    // just once.
    std::ignore =
        taskManager->SendMessage(ost::MessageClass::Core, ost::kGuiConnected, nullptr, &second.object());
    EXPECT_THAT(Sessions(), ElementsAre(isFirst, isSecond));
    EXPECT_THAT(listener->came, ElementsAre(isFirst, isSecond));

    // The process and its session are gone before the client disconnects, so the event can match
    // isFirst only with data kept since the connection.
    machine.processes().End(first->pid);
    machine.accounts().LogOff(2);
    first.reset();
    EXPECT_THAT(Sessions(), ElementsAre(isSecond));
    EXPECT_THAT(listener->left, ElementsAre(isFirst));
}

TEST_F(UiSessionsProviderTest, ListsAUserInterfaceOnlyIfItsSessionIsKnown) {
    machine.Fail("ProcessIdToSessionId", {.error = winapi::ERROR_ACCESS_DENIED});
    // The temporary connects and disconnects within this statement; without a session id neither
    // event is fired.
    std::ignore = GuiClient(*taskManager, 1).pid;
    EXPECT_THAT(listener->came, IsEmpty());
    EXPECT_THAT(listener->left, IsEmpty());

    // Without the user token the user stays empty, but the session id is enough for the list.
    machine.Fail("WTSQueryUserToken", {.error = winapi::ERROR_ACCESS_DENIED});
    const GuiClient ui(*taskManager, 1);
    EXPECT_THAT(Sessions(), ElementsAre(FieldsAre(ui.pid, MakeUiSessionId(1, ui.pid), "")));
}

}  // namespace
}  // namespace bl::notifications
