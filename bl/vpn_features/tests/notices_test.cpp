#include "bl/vpn_features/notices.h"

#include "bl/notifications/balloons.h"
#include "bl/notifications/notification_settings.h"
#include "bl/notifications/ui_notification_queue.h"
#include "bl/portal/messages.h"
#include "bl/portal/xmpp.h"
#include "bl/vpn/vpn_connection.h"
#include "bl/vpn_features/periodic_gc.h"
#include "testing/logic_test.h"
#include "tuva/host/garbage_collector.h"

namespace bl::vpn_features {

extern const product_platform::LogicRegistryRecord kNewDeviceInAccountNotification,
    kNotificationSettingsResetBalloon, kSwitchedZephSegmentNotifications, kPeriodicGCController;

namespace {

using namespace product_platform;
using namespace vesp;
using portal::NewDeviceMessage;
using testing::ElementsAre;
using tuva::any_struct_t;
using tuva::result_t;
using tuva::sOk;

struct Surroundings final : tuva::Implements<IBalloonQueue, IXmppClient, IUINotificationQueue, IZEPHMonitor> {
    result_t PushBalloon(const Balloon& balloon, tuva::IObject*) override {
        return balloons.push_back(balloon), sOk;
    }
    result_t RegisterMessageHandler(tuva::SerId type, IXmppMessageHandler* given) override {
        EXPECT_EQ(type, NewDeviceMessage::kSerId);
        return handler = tuva::InterfacePtr(given), sOk;
    }
    result_t UnregisterMessageHandler(tuva::SerId type) override {
        EXPECT_EQ(type, NewDeviceMessage::kSerId);
        return handler.reset(), sOk;
    }
    void PushOrReplace(const any_struct_t& data, tuva::IObject*, std::string_view tag,
                       UiSessionId target) override {
        EXPECT_EQ(target, UiSessionId::Any);
        const auto& segment = tuva::Cast<SwitchedZephSegmentParams>(data);
        window.push_back(std::string(tag) + " " + std::string(segment.name));
    }
    void Remove(std::string_view tag, UiSessionId target) override {
        EXPECT_EQ(target, UiSessionId::Any);
        window.push_back(std::string(tag) + " goes");
    }
    result_t AcceptSegment(ZephSegmentKind, std::string_view name) override {
        return window.push_back("accepted " + std::string(name)), sOk;
    }

    result_t Push(std::uint32_t, const any_struct_t&, std::uint32_t, const ToastInfo&) override {
        return tuva::eNotImplemented;
    }
    result_t RemoveByToastTag(std::string_view) override { return tuva::eNotImplemented; }
    result_t UnregisterMessageHandler(IXmppMessageHandler*) override { return tuva::eNotImplemented; }
    void Push(const any_struct_t&, tuva::IObject*, std::string_view, UiSessionId) override {}
    void PushWithId(std::uint32_t, const any_struct_t&, tuva::IObject*, std::string_view,
                    UiSessionId) override {}

    std::vector<Balloon> balloons;
    std::vector<std::string> window;
    tuva::InterfacePtr<IXmppMessageHandler> handler;
};

struct NoticesTest : LogicTest {
    NoticesTest() {
        Put<IBalloonQueue>(around);
        Put<IXmppClient>(around);
        Put<IUINotificationQueue>(around);
        Put<IZEPHMonitor>(around);
        PutEvents<INotificationSettingsServiceEvents>();
        PutEvents<IVpnConnectionEvents>();
    }
    ~NoticesTest() override { Stop(); }

    const tuva::InterfacePtr<Surroundings> around = tuva::Make<Surroundings>();
};

TEST_F(NoticesTest, ShowsABalloonForEachNewDevice) {
    Register(kNewDeviceInAccountNotification);
    auto logic = Create(kNewDeviceInAccountNotification);
    for (const std::uint64_t device : {7, 8}) {
        const any_struct_t message(NewDeviceMessage{.deviceId = device});
        EXPECT_EQ(around->handler->OnXmppMessage(message, nullptr), sOk);
    }
    EXPECT_TRUE(Failed(around->handler->OnXmppMessage(any_struct_t(portal::PortalMessage()), nullptr)));
    ASSERT_EQ(around->balloons.size(), 2);
    EXPECT_EQ(tuva::Cast<NewDeviceInAccountParams>(around->balloons[1].params).value, 8);
    EXPECT_EQ(around->balloons[1].notificationId, 0x400DF);
    EXPECT_EQ(around->balloons[1].displayType, 1);
    logic.reset();
    Stop();
    EXPECT_FALSE(around->handler);
}

TEST_F(NoticesTest, ShowsABalloonWhenNotificationSettingsAreReset) {
    Register(kNotificationSettingsResetBalloon);
    const auto logic = Create(kNotificationSettingsResetBalloon);
    Fire(&INotificationSettingsServiceEvents::OnNotificationSettingsChanged);
    ASSERT_EQ(around->balloons.size(), 1);
    EXPECT_TRUE(around->balloons[0].params.As<NotificationSettingsResetParams>());
    EXPECT_EQ(around->balloons[0].notificationId, 0x400D7);
    EXPECT_EQ(around->balloons[0].toast.tag, "NotificationSettingsReset");
}

TEST_F(NoticesTest, ShowsANationalSegmentWhileItMustBeAccepted) {
    Register(kSwitchedZephSegmentNotifications);
    using enum ZephSegmentKind;
    Fire(&ISwitchedZephSegmentEvents::OnSwitchedZephSegment, National, "north");
    Fire(&ISwitchedZephSegmentEvents::OnSwitchedZephSegment, Global, "");
    EXPECT_EQ(Get<ISwitchedZephSegmentNotifications>()->OnSegmentAccepted(National, "south"), sOk);
    Settle();
    EXPECT_THAT(around->window, ElementsAre("SwitchedZephSegmentNotificationsLogic.SwitchedZEPHSegment north",
                                            "SwitchedZephSegmentNotificationsLogic.SwitchedZEPHSegment goes",
                                            "accepted south"));
}

TEST_F(NoticesTest, CreatesTheGarbageCollectorAtTheFirstConnection) {
    struct Collector final : tuva::Implements<tuva::IGarbageCollector> {
        result_t Collect() override { return sOk; }
    };
    Register(kPeriodicGCController);
    const auto controller = Get<IPeriodicGCController>();
    const auto change = [&](ConnectionState state) {
        const std::size_t before = Traces().size();
        Fire(&IVpnConnectionEvents::OnConnectionStateChanged, ConnectionState::Disconnected,
             ConnectionInfo{.state = state});
        return Traces().find("Create periodic garbage collector", before) != std::string::npos;
    };
    EXPECT_TRUE(Failed(controller->Start()));  // the collector is missing
    Put<tuva::IGarbageCollector>(tuva::Make<Collector>());
    EXPECT_FALSE(change(ConnectionState::Connecting));
    EXPECT_TRUE(change(ConnectionState::Connected));
    EXPECT_FALSE(change(ConnectionState::Connected));
    EXPECT_EQ(controller->Start(), sOk);
}

}  // namespace
}  // namespace bl::vpn_features
