/*
 * Sends balloons down two routes found through the service locator: directly to the balloon queue,
 * or to the user activity service, which holds them until the user is present. Revocation works by
 * tag and covers both routes, so callers should give one tag to balloons that become outdated
 * together. Inside the functions a failed step throws through Check, and Guarded turns that into
 * the returned result.
 */
#include "bl/vpn_features/balloon_utilities.h"

#include "bl/notifications/balloons.h"
#include "tuva/exception.h"

namespace vesp {
namespace {

using namespace product_platform;
using tuva::result_t;

// The locator provides the queue only as an IBalloonUiQueue.
tuva::InterfacePtr<IBalloonQueue> GetBalloonQueue(tuva::IServiceLocator& locator) {
    tuva::InterfacePtr<IBalloonUiQueue> published;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, published));
    tuva::InterfacePtr<IBalloonQueue> queue;
    tuva::Check(published->QueryInterface(IBalloonQueue::kIid, queue.PutVoid()));
    return queue;
}

}  // namespace

result_t PushBalloon(tuva::IServiceLocator& locator, std::uint32_t notificationId,
                     const tuva::any_struct_t& params, std::string_view tag, std::uint32_t displayType) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        // The tag travels in the toast, where RemoveByToastTag matches it when the balloon is
        // revoked.
        const ToastInfo toast{.tag = tuva::string8_t(tag), .displayMode = BalloonDisplayMode::ForceShow};
        tuva::Check(GetBalloonQueue(locator)->PushBalloon(
            {notificationId, params, displayType, UiSessionId::Any, toast}, nullptr));
    });
}

result_t PushUserActivityBalloon(tuva::IServiceLocator& locator, std::uint32_t notificationId,
                                 const tuva::any_struct_t& params, std::string_view tag,
                                 std::uint32_t displayType) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        tuva::Check(tuva::Get<IUserActivityBalloons>(locator)->PublishBalloon(notificationId, params, tag,
                                                                              displayType));
    });
}

result_t RevokeBalloonsByTag(tuva::IServiceLocator& locator, std::string_view tag) {
    TUVA_TRACE(tuva::ModuleTracer(), 700) << "Revoke all balloons with '" << tag << "' tag";
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        tuva::Check(tuva::Get<IUserActivityBalloons>(locator)->RevokeByTag(tag));
        // Ignores only the result of the removal itself. Failing to obtain the queue still throws
        // and reaches the caller.
        std::ignore = GetBalloonQueue(locator)->RemoveByToastTag(tag);
    });
}

}  // namespace vesp
