#include <algorithm>
#include <array>

#include "bl/core/logic.h"
#include "bl/notifications/questions.h"
#include "bl/notifications/quiet_modes.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

class BusyUserNotificationsLogic final : public Logic<BusyUserNotificationsLogic, Requires<IUserActivities>,
                                                      Serves<IBusyUserNotificationsControl>> {
public:
    static constexpr tuva::ClassId kClassId = kBusyUserNotificationsClass;
    static constexpr char kName[] = "BusyUserNotificationsLogic";
    using Logic::Logic;

    result_t SetFirstList(const Ids& ids) override { return Set(0, ids); }
    result_t SetSecondList(const Ids& ids) override { return Set(1, ids); }
    result_t SetThirdList(const Ids& ids) override { return Set(2, ids); }

    bool ShouldHold(std::uint32_t requestId, UiSessionId session) override {
        return IsListed(requestId) && Get<IUserActivities>().HasImportantActivity(session);
    }

private:
    result_t Set(std::size_t list, const Ids& ids) {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            lists_[list] = ids;
        });
    }
    bool IsListed(std::uint32_t requestId) {
        std::scoped_lock lock(generalLock_);
        return std::ranges::any_of(
            lists_, [&](const Ids& ids) { return std::ranges::find(ids, requestId) != ids.end(); });
    }

    std::array<Ids, 3> lists_;
};

}  // namespace

extern const LogicRegistryRecord kBusyUserNotifications =
    LogicRegistryRecord::Of<BusyUserNotificationsLogic>();

}  // namespace bl::notifications
