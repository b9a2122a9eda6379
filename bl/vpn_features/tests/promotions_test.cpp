#include "bl/vpn_features/promotions.h"

#include "bl/core/lifecycle.h"
#include "bl/notifications/questions.h"
#include "bl/partner/bundle_info.h"
#include "bl/vpn/readiness_events.h"
#include "bl/vpn/vpn_connection.h"
#include "testing/schedule_test.h"
#include "tuva/host/sessions.h"
#include "tuva/host/system_info.h"
#include "tuva/text.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kPromotionNotifications;

namespace {

using namespace std::chrono_literals;
using namespace product_platform;
using namespace vesp;
using std::chrono::days;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tuva::DateTime;
using tuva::result_t;
using tuva::sOk;

constexpr std::uint32_t kSchedule = 0xCF7389ED;
constexpr char kSection[] = "PromotionNotifications";

struct Request final : tuva::Implements<IActionRequest> {
    result_t Revoke() override { return isRevoked = true, sOk; }
    tuva::InterfacePtr<IActionRequestCallback> callback;
    bool isRevoked = false;
};

struct Surroundings final
    : tuva::Implements<IVpnConnectionController, IVpnReadinessStateProvider, IVpnBundleInfoProvider,
                       IModernAlertsSink, tuva::ISystemInfoProvider> {
    result_t GetConnectionInfo(ConnectionInfo& info) override { return info.state = connection, sOk; }
    result_t GetState(VpnReadinessState& state) override { return state = readiness, sOk; }
    result_t GetBundleProductType(std::uint32_t& type) override { return type = bundle, sOk; }
    result_t GetActiveSessions(tuva::vector_t<tuva::ActiveSessionInfo>& all) override {
        return all = sessions, sOk;
    }
    result_t ResolveAsync(const RequestQueueKey& key, tuva::any_struct_t& payload,
                          IActionRequestCallback* callback,
                          tuva::InterfacePtr<IActionRequest>& request) override {
        EXPECT_EQ(key.resolverName, u"PromotionRequestResolver");
        EXPECT_EQ(key.queueName, u"PromotionRequestResolver");
        if (Failed(answer)) return answer;
        asked.push_back(payload.As<IpProtectionPromotion>()   ? "IpProtection"
                        : payload.As<OtherDevicesPromotion>() ? "OtherDevices"
                                                              : "?");
        requests.push_back(tuva::Make<Request>());
        requests.back()->callback = tuva::InterfacePtr(callback);
        request = requests.back();
        return sOk;
    }

    result_t ConnectAsync(const ConnectionSettings&) override { return tuva::eNotImplemented; }
    result_t Disconnect(const DisconnectSettings&) override { return tuva::eNotImplemented; }
    result_t GetEndOfLifeText(tuva::string8_t&) override { return tuva::eNotImplemented; }
    result_t Refresh() override { return tuva::eNotImplemented; }
    result_t CheckHuxTier() override { return tuva::eNotImplemented; }
    result_t Resolve(const RequestQueueKey&, tuva::any_struct_t&) override { return tuva::eNotImplemented; }
    result_t GetDiagnosticMode(std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t IsOsVerChanged(bool&) override { return tuva::eNotImplemented; }
    result_t GetOsBitness(std::uint32_t&, bool&) override { return tuva::eNotImplemented; }
    result_t IsOsBuildChanged(bool&) override { return tuva::eNotImplemented; }
    result_t GetOsEdition(std::uint32_t&, std::uint32_t&) override { return tuva::eNotImplemented; }
    result_t GetAdditionalSystemId(tuva::string16_t&) override { return tuva::eNotImplemented; }

    ConnectionState connection = ConnectionState::Disconnected;
    VpnReadinessState readiness = VpnReadinessState::Ready;
    std::uint32_t bundle = kStandaloneBundleType;
    tuva::vector_t<tuva::ActiveSessionInfo> sessions{
        {.sessionId = 1, .active = true, .logonTime = DateTime::Now()}};
    result_t answer = sOk;
    std::vector<std::string> asked;
    std::vector<tuva::InterfacePtr<Request>> requests;
};

struct PromotionsTest : ScheduleTest {
    PromotionsTest() {
        Put<IVpnConnectionController>(around);
        Put<IVpnReadinessStateProvider>(around);
        Put<IVpnBundleInfoProvider>(around);
        Put<IModernAlertsSink>(around);
        Put<tuva::ISystemInfoProvider>(around);
        PutEvents<IVpnReadinessStateProviderEvents>();
        PutEvents<tuva::ISessionChangeEvent>();
        Register(kPromotionNotifications);
        environment->Set(u"InstallDate", tuva::ToString16(DateTime::Now().ToEpochSeconds()));
    }
    void Start() { Fire(&IStartupEvent::OnStartup, true); }
    void BecomeReady() {
        Fire(&IVpnReadinessStateProviderEvents::OnReadinessStateChanged, VpnReadinessState::Ready);
    }
    // Starts the product, lets `age` pass, and returns the promotions shown once the VPN is ready.
    std::vector<std::string> AskedAfter(std::chrono::days age) {
        Start();
        machine.clock().Advance(age);
        BecomeReady();
        return std::exchange(around->asked, {});
    }

    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
};

TEST_F(PromotionsTest, AlternatesPromotionsAndShowsEachThreeTimes) {
    machine.clock().Advance(300ms);  // schedules count whole seconds
    Start();
    EXPECT_EQ(DueIn(kSchedule), days(30));
    Advance(days(30) - 1s);
    EXPECT_THAT(around->asked, IsEmpty());
    Advance(2s);
    EXPECT_THAT(around->asked, ElementsAre("IpProtection"));
    for (int i = 0; i < 5; ++i) {
        BecomeReady();
        Restart();
        Start();
        BecomeReady();
        EXPECT_EQ(around->asked.size(), i + 1);
        Advance(days(15) + 1s);
    }
    EXPECT_THAT(around->asked, ElementsAre("IpProtection", "OtherDevices", "IpProtection", "OtherDevices",
                                           "IpProtection", "OtherDevices"));
    EXPECT_EQ(Stored<std::uint32_t>(kSection, "IpProtectionShowCount"), 3);
    EXPECT_EQ(Stored<std::uint32_t>(kSection, "OtherDevicesInstallationShowCount"), 3);
    EXPECT_EQ(Stored<std::uint32_t>(kSection, "LastShownNotification"), 1);

    Restart();
    Start();
    EXPECT_FALSE(DueIn(kSchedule));
    Advance(days(100));
    BecomeReady();
    EXPECT_EQ(around->asked.size(), 6);
}

TEST_F(PromotionsTest, ShowsOnlySuitablePromotions) {
    EXPECT_THAT(AskedAfter(days(29)), IsEmpty());
    around->readiness = VpnReadinessState::NetworkError;
    EXPECT_THAT(AskedAfter(days(1)), IsEmpty());
    around->readiness = VpnReadinessState::Ready;
    around->bundle = 22;
    EXPECT_THAT(AskedAfter(days(0)), IsEmpty());
    EXPECT_THAT(Traces(), HasSubstr("Vesp installed in bundle with Marlopc"));
    around->bundle = 1;
    around->answer = tuva::eNotReady;
    EXPECT_THAT(AskedAfter(days(0)), IsEmpty());
    around->answer = sOk;
    around->connection = ConnectionState::Connected;
    EXPECT_THAT(AskedAfter(days(0)), ElementsAre("OtherDevices"));
    EXPECT_THAT(AskedAfter(days(29)), IsEmpty());
    EXPECT_THAT(AskedAfter(days(1)), ElementsAre("OtherDevices"));
    around->connection = ConnectionState::Disconnected;
    EXPECT_THAT(AskedAfter(days(14)), IsEmpty());
    EXPECT_THAT(AskedAfter(days(1)), ElementsAre("IpProtection"));
}

TEST_F(PromotionsTest, KeepsTheUsualDelayWhenTheClockWasAhead) {
    Store(kSection, "LastShownTime",
          DateTime(DateTime::Now().ticks() + winapi::Ticks100ns(days(1000)).count()));
    EXPECT_THAT(AskedAfter(days(30)), IsEmpty());
    EXPECT_THAT(AskedAfter(days(14)), IsEmpty());
    EXPECT_THAT(AskedAfter(days(1)), ElementsAre("IpProtection"));
}

TEST_F(PromotionsTest, ShowsNothingWithoutAValidInstallDate) {
    const auto tomorrow = DateTime::Now().ToEpochSeconds() + 86'400 * 100;
    const std::u16string bad[] = {u"", u"yesterday", u"12.05.2020", u"99999999999999999999",
                                  std::u16string(tuva::ToString16(tomorrow))};
    for (const std::u16string& date : bad) {
        environment->Set(u"InstallDate", date);
        EXPECT_THAT(AskedAfter(days(1)), IsEmpty());
    }
    EXPECT_FALSE(Stored<DateTime>(kSection, "LastShownTime"));
}

TEST_F(PromotionsTest, ShowsNothingForThirtyMinutesAfterLogon) {
    around->sessions.clear();
    Start();
    Advance(days(31));
    EXPECT_THAT(around->asked, IsEmpty());
    EXPECT_EQ(Stored<bool>(kSection, "ScheduleIsMissed"), true);

    const auto logOn = [&](std::uint32_t session) {
        around->sessions.push_back({session, true, DateTime::Now()});
        Fire(&tuva::ISessionChangeEvent::OnSessionChange, tuva::kSessionLogon, session);
    };
    logOn(1);
    EXPECT_EQ(DueIn(kSchedule), 30min);
    Advance(20min);
    logOn(2);
    BecomeReady();
    Advance(10min);
    EXPECT_THAT(around->asked, IsEmpty());
    EXPECT_EQ(DueIn(kSchedule), 20min);
    Advance(20min);
    EXPECT_THAT(around->asked, ElementsAre("IpProtection"));

    environment->Set(u"ShouldPostponePromoteNotificationsAfterUserLogon", u"0");
    Restart();
    Start();
    machine.clock().Advance(days(15));
    logOn(3);
    BecomeReady();
    EXPECT_THAT(around->asked, ElementsAre("IpProtection", "OtherDevices"));
}

TEST_F(PromotionsTest, RevokesThePreviousPromotionWhenShowingANewOne) {
    const auto end = [&](std::size_t number, result_t result) {
        Request& request = *around->requests.at(number);
        EXPECT_EQ(request.callback->OnRequestCompleted(result, {}), sOk);
    };
    AskedAfter(days(30));
    AskedAfter(days(15));
    EXPECT_TRUE(around->requests.at(0)->isRevoked);
    end(0, tuva::eOperationCancelled);
    AskedAfter(days(15));
    EXPECT_TRUE(around->requests.at(1)->isRevoked);
    end(2, sOk);
    AskedAfter(days(15));
    EXPECT_FALSE(around->requests.at(2)->isRevoked);
    EXPECT_THAT(Traces(), HasSubstr("User handle promotion request"));
}

}  // namespace
}  // namespace bl::vpn_features
