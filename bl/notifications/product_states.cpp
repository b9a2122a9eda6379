#include "bl/notifications/product_states.h"

#include <algorithm>

#include "bl/core/logic.h"
#include "bl/notifications/balloons.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

// Only changes the data. The changes are announced when the outermost lock is released.
class ProductStates final : public Logic<ProductStates, Requires<IProductSyncData>,
                                         Publishes<IProductStateProvider>, Serves<IProductStateWriter>> {
public:
    static constexpr tuva::ClassId kClassId{0x2854547B};
    static constexpr char kName[] = "ProductStates";
    using Logic::Logic;

    result_t GetStates(tuva::vector_t<tuva::string8_t>& names) override {
        return Guarded([&] { names = ProductStateLock(Get<IProductSyncData>())->states; });
    }
    result_t IsStateSet(std::string_view name, bool& set) override {
        set = false;
        return Guarded([&] { set = IsSet(name); });
    }

    result_t Begin() override {
        return Guarded([&] { return Get<IProductSyncData>().Lock(true); });
    }
    void End() override { Get<IProductSyncData>().Unlock(); }

    result_t Set(std::string_view name, std::uint16_t value) override {
        constexpr std::uint16_t kKindBits = 0x0FFF;
        if ((value & kKindBits) != kRaise) return tuva::eInvalidArgument;
        return Guarded([&] {
            const ProductStateWriteLock data(Get<IProductSyncData>());
            if (IsSet(name)) return;
            data->states.emplace_back(name);
            data->pendingNotifications[data->states.back()] = false;
            TUVA_TRACE(data->tracer.get(), 700) << name << " appeared";
        });
    }
    result_t Clear(std::string_view name) override {
        return Guarded([&] {
            const ProductStateWriteLock data(Get<IProductSyncData>());
            const auto state = std::ranges::find(data->states, name);
            if (state == data->states.end()) return;
            TUVA_TRACE(data->tracer.get(), 700) << name << " disappeared";
            data->pendingNotifications.erase(*state);
            data->states.erase(state);
        });
    }
    bool IsSet(std::string_view name) override {
        const ProductStateLock data(Get<IProductSyncData>());
        return std::ranges::find(data->states, name) != data->states.end();
    }
};

class NotificationReporter final
    : public Logic<NotificationReporter, Requires<IBalloonQueue, IStateToNotificationConverter>,
                   Serves<INotificationReporter>> {
public:
    static constexpr tuva::ClassId kClassId{0x5301FE4F};
    static constexpr char kName[] = "NotificationReporter";
    using Logic::Logic;

    void Report(std::string_view state) override { Push(state, BalloonDisplayMode::Show); }
    void ReportOld(std::string_view state) override { Push(state, BalloonDisplayMode::Ghost); }
    void ReportMissed(std::string_view state) override { Push(state, BalloonDisplayMode::Ghost); }

private:
    void Push(std::string_view state, BalloonDisplayMode mode) {
        const std::uint32_t id = Get<IStateToNotificationConverter>().Convert(state);
        if (id == 0) return;
        tuva::Check(
            Get<IBalloonQueue>().Push(id, {}, 1, {.tag = tuva::string8_t(state), .displayMode = mode}));
    }
};

}  // namespace

extern const LogicRegistryRecord kProductStates = LogicRegistryRecord::Of<ProductStates>();
extern const LogicRegistryRecord kNotificationReporter = LogicRegistryRecord::Of<NotificationReporter>();

}  // namespace bl::notifications
