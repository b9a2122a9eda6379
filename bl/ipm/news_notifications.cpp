/*
 * Answers whether news notifications may be shown now, which depends on the silent mode of
 * balloons, and tells subscribers when that answer changes. A state event makes it ask again,
 * compare with the last announced answer and fire an event if they differ.
 */
#include "bl/core/logic.h"
#include "bl/ipm/news.h"
#include "bl/notifications/balloons.h"
#include "bl/notifications/quiet_modes.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace ::ipm;
using tuva::result_t;

class NewsNotifications final
    : public Logic<
          NewsNotifications, ManagedByHost, Requires<IBalloonSilentMode>,
          Publishes<INewsNotifications, tuva::EventSource<tuva::ISubscriptionTo<INewsNotificationsEvents>>>,
          CreatedBy<IShouldShowNotificationsEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x0EEA6DD4};
    static constexpr char kName[] = "NewsNotifications";
    using Logic::Logic;

    result_t ShouldShowNewsNotifications() override {
        return Guarded([&] {
            const bool isSilent = Get<IBalloonSilentMode>().IsSilent();
            TUVA_TRACE(tracer(), 700) << (isSilent ? "No news notification because of balloons silent mode"
                                                   : "We should show news notification");
            // sFalse is a success code too, so callers must compare with sOk.
            return isSilent ? tuva::sFalse : tuva::sOk;
        });
    }

    result_t OnShouldShowNotifications(bool) override {
        return Guarded([&] {
            const bool show = ShouldShowNewsNotifications() == tuva::sOk;
            TUVA_TRACE(tracer(), 700) << "updated should show news notifications: " << show;
            {
                std::scoped_lock lock(generalLock_);
                // The optional is empty at first, so the first answer is announced whether true or
                // false. Later ones are announced only on a change: true, true, false fires twice.
                if (std::exchange(announced_, show) == show) return;
            }
            // Fired after the lock is released, so that listeners may call back into this object.
            Events::Fire(&INewsNotificationsEvents::OnShouldShowNewsNotificationsChanged, show);
        });
    }

private:
    using Events = tuva::EventSource<tuva::ISubscriptionTo<INewsNotificationsEvents>>;

    std::optional<bool> announced_;
};

}  // namespace

extern const LogicRegistryRecord kNewsNotifications = LogicRegistryRecord::Of<NewsNotifications>();

}  // namespace bl::ipm
