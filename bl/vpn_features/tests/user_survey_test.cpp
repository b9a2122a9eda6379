#include "bl/vpn_features/user_survey.h"

#include "bl/ipm/ipm_service.h"
#include "bl/notifications/ui_notification_queue.h"
#include "bl/vpn/vpn_connection.h"
#include "testing/logic_test.h"
#include "tuva/host/power.h"
#include "tuva/letter_case.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kUserSurvey;

namespace {

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using ipm::license_notification::LicenseNotification;
using ipm::license_notification::MessageBoxSettings;
using std::chrono::days;
using testing::ElementsAre;
using testing::IsEmpty;
using tuva::any_struct_t;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sFalse;
using tuva::sOk;
using enum ConnectionState;
using Reason = ConnectionStateReason;

constexpr char kSection[] = "UserSurvey";

tuva::string8_t IdOf(std::uint8_t number) {
    return tuva::FormatGuid({0xAB, number});
}

struct Content final : tuva::Implements<ipm::IContent> {
    Content(std::uint8_t number, any_struct_t content) : number(number), content(std::move(content)) {}
    result_t GetId(tuva::Guid& id) override { return id = {0xAB, number}, sOk; }
    result_t GetContent(any_struct_t& out) override { return out = content, sOk; }

    result_t GetSerId(tuva::SerId&) override { return tuva::eNotImplemented; }
    result_t GetReadState(std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t GetContentCacheFolder(tuva::string16_t&) override { return tuva::eNotImplemented; }
    std::uint32_t IsNotDefaultContent() override { return 0; }

    const std::uint8_t number;
    const any_struct_t content;
};

struct Surroundings final : tuva::Implements<ipm::IIpmService, ipm::IContentArray, IUINotificationQueue> {
    result_t GetCustomizableContent(tuva::SerId type, const tuva::LocalePair*,
                                    InterfacePtr<ipm::IContentArray>& contents) override {
        EXPECT_EQ(type, LicenseNotification::kSerId);
        if (surveys.empty()) return sFalse;
        return contents = InterfacePtr<ipm::IContentArray>(this), sOk;
    }
    result_t GetItem(std::uint32_t index, InterfacePtr<ipm::IContent>& item) override {
        return item = surveys.at(index), sOk;
    }
    result_t GetCount(std::uint32_t& count) override {
        return count = static_cast<std::uint32_t>(surveys.size()), sOk;
    }
    void PushOrReplace(const any_struct_t& data, tuva::IObject* handler, std::string_view tag,
                       UiSessionId target) override {
        EXPECT_TRUE(handler);
        EXPECT_EQ(tag, "");
        EXPECT_EQ(target, UiSessionId::Any);
        shown.emplace_back(tuva::Cast<SurveyMessageBox>(data).text);
    }

    bool HasContents() override { return true; }
    result_t GetCustomizableContentAsync(tuva::SerId, const tuva::LocalePair*, ipm::IContentAsyncCallback*,
                                         InterfacePtr<ipm::ICancellableRequest>*) override {
        return tuva::eNotImplemented;
    }
    result_t GetUpdatedCustomizableContentAsync(tuva::SerId, const tuva::LocalePair*,
                                                ipm::IContentAsyncCallback*,
                                                InterfacePtr<ipm::ICancellableRequest>*) override {
        return tuva::eNotImplemented;
    }
    result_t SubscribeToContentUpdates(tuva::SerId, const tuva::LocalePair*,
                                       ipm::IContentUpdatesEvents*) override {
        return tuva::eNotImplemented;
    }
    result_t UnsubscribeFromContentUpdates(ipm::IContentUpdatesEvents*) override {
        return tuva::eNotImplemented;
    }
    void Push(const any_struct_t&, tuva::IObject*, std::string_view, UiSessionId) override {}
    void PushWithId(std::uint32_t, const any_struct_t&, tuva::IObject*, std::string_view,
                    UiSessionId) override {}
    void Remove(std::string_view, UiSessionId) override {}

    void Offer(std::uint8_t number, const std::string& text) {
        surveys.push_back(tuva::Make<Content>(
            number, any_struct_t(LicenseNotification{.messageBoxSettings = any_struct_t(MessageBoxSettings{
                                                         .text = tuva::string8_t(text)})})));
    }

    std::vector<InterfacePtr<ipm::IContent>> surveys;
    std::vector<std::string> shown;
};

struct UserSurveyTest : LogicTest {
    UserSurveyTest() {
        Put<ipm::IIpmService>(around);
        Put<IUINotificationQueue>(around);
        PutEvents<IVpnConnectionEvents>();
        PutEvents<tuva::ISystemPowerEvents>();
        Register(kUserSurvey);
    }
    ~UserSurveyTest() override { Stop(); }

    InterfacePtr<IUserSurvey> Survey() { return Get<IUserSurvey>(); }
    void End(ConnectionState before = Connected, Reason reason = Reason::ClientRequest) {
        const auto survey = Survey();
        Fire(&IVpnConnectionEvents::OnConnectionStateChanged, before,
             ConnectionInfo{.state = Disconnected, .stateReason = reason});
    }
    // Returns the surveys shown after five successful connections.
    std::vector<std::string> ShownAfterFive() {
        for (int i = 0; i < 5; ++i) End();
        return std::exchange(around->shown, {});
    }
    std::uint32_t Endings() {
        return Stored<std::uint32_t>(kSection, "SuccessfulVpnEndingsCountInRow").value_or(0);
    }

    const InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
};

TEST_F(UserSurveyTest, CountsConsecutiveSuccessfulConnections) {
    around->Offer(1, "a");
    const auto survey = Survey();
    End();
    End();
    const struct {
        ConnectionState before;
        Reason reason;
        std::uint32_t endings;
    } kCases[] = {
        {Reconnecting, Reason::ServiceError, 2},
        {Connected, Reason::NetworkError, 2},
        {Connected, Reason{1}, 3},
        {Connected, Reason::ServiceError, 0},
        {Connected, Reason::ClientRequest, 1},
        {Connecting, Reason::ClientRequest, 0},
    };
    for (const auto& [before, reason, endings] : kCases) {
        End(before, reason);
        EXPECT_EQ(Endings(), endings) << static_cast<int>(before) << " " << static_cast<int>(reason);
    }
    for (int i = 0; i < 4; ++i) End();
    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    End(Connected, Reason::ServiceError);
    EXPECT_EQ(Endings(), 4);
    End(Connected, Reason{1});
    Fire(&tuva::ISystemPowerEvents::OnSystemWakedUp);
    End();
    EXPECT_EQ(Endings(), 5);
    EXPECT_THAT(around->shown, IsEmpty());
    End();
    EXPECT_THAT(around->shown, ElementsAre("a"));
    EXPECT_EQ(Endings(), 0);
}

TEST_F(UserSurveyTest, RepeatsADeclinedSurveyAfterIncreasingDelays) {
    around->Offer(1, "a");
    EXPECT_THAT(ShownAfterFive(), ElementsAre("a"));
    around->surveys.clear();
    around->Offer(2, "b");
    around->Offer(1, "a");
    for (const int wait : {3, 3, 6, 12, 120}) {
        EXPECT_EQ(Survey()->OnSurveyDeclined(), sOk);
        Restart();
        Advance(days(wait) - 1s);
        EXPECT_THAT(ShownAfterFive(), IsEmpty()) << wait;
        Advance(1s);
        EXPECT_THAT(ShownAfterFive(), ElementsAre("a")) << wait;
    }
    EXPECT_EQ(Survey()->OnSurveyDeclined(), sOk);
    EXPECT_EQ(Stored<std::uint32_t>(kSection, "SurveyDeclineCount"), 0);
    Advance(days(120));
    EXPECT_THAT(ShownAfterFive(), ElementsAre("b"));

    EXPECT_EQ(Survey()->OnSurveyDeclined(), sOk);
    machine.clock().SetTime(machine.clock().Now() - winapi::Ticks100ns(days(1000)).count());
    EXPECT_THAT(ShownAfterFive(), IsEmpty());
    Advance(days(120));
    EXPECT_THAT(ShownAfterFive(), ElementsAre("b"));
}

TEST_F(UserSurveyTest, NeverRepeatsACompletedSurvey) {
    Store(kSection, "CompletedSurveyList", "x;" + tuva::text::ToLowerAscii(IdOf(1)));
    around->Offer(1, "a");
    EXPECT_THAT(ShownAfterFive(), IsEmpty());
    around->Offer(2, "b");
    EXPECT_THAT(ShownAfterFive(), ElementsAre("b"));
    EXPECT_THAT(ShownAfterFive(), IsEmpty()) << "the survey is on the screen";
    Advance(7h);
    EXPECT_THAT(ShownAfterFive(), IsEmpty()) << "the survey is still on the screen";
    EXPECT_EQ(Survey()->OnSurveyCompleted(), sOk);
    Advance(days(120));
    EXPECT_THAT(ShownAfterFive(), IsEmpty());
    EXPECT_EQ(Stored<tuva::string8_t>(kSection, "CompletedSurveyList"),
              "x;" + tuva::text::ToLowerAscii(IdOf(1)) + ";" + IdOf(2));
}

TEST_F(UserSurveyTest, IgnoresInvalidSurveysWithoutDelayingOthers) {
    const any_struct_t bad[] = {
        any_struct_t(), any_struct_t(MessageBoxSettings()), any_struct_t(LicenseNotification()),
        any_struct_t(LicenseNotification{.messageBoxSettings = any_struct_t(LicenseNotification())})};
    for (const any_struct_t& content : bad) {
        around->surveys = {nullptr, tuva::Make<Content>(std::uint8_t{1}, content)};
        EXPECT_THAT(ShownAfterFive(), IsEmpty());
    }
    around->surveys.clear();
    around->Offer(1, "a");
    EXPECT_THAT(ShownAfterFive(), ElementsAre("a"));
}

}  // namespace
}  // namespace bl::vpn_features
