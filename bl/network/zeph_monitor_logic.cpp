// Asks the user when the reputation network's client switches to a national segment, and stores the consent.
//
// `startupLock_` serializes the start and the switches. `generalLock_` guards changes to the stored list, and
// the question.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_hotfix.h"
#include "bl/core/tm_events.h"
#include "bl/network/zeph.h"
#include "bl/notifications/questions.h"
#include "ostrel/records/request.h"
#include "tuva/bool_text.h"
#include "tuva/host/reputation_network.h"

namespace bl::network {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::YesOrNo;
using tuva::ZephSegment;
using tuva::trace::TraceStream;

constexpr std::int64_t kAcceptanceLifetime = 183 * 86'400 * tuva::DateTime::kPerSecond;
constexpr char16_t kQuestionQueue[] = u"AskSwitchedZEPHSegmentRequest";

TraceStream& operator<<(TraceStream& out, const std::optional<ZephSegment>& segment) {
    return segment ? out << segment->name << " notification - " << YesOrNo(segment->notification)
                   : out << "undefined";
}

TraceStream& operator<<(TraceStream& out, const ZephNotificationDataList& list) {
    out << "current = " << list.currentSegmentName << ", data ";
    for (const ZephNotificationData& entry : list.lst)
        out << "( segment " << static_cast<std::uint32_t>(entry.zephSegment) << ", segmentName "
            << entry.zephSegmentName << ", accepted " << YesOrNo(entry.accepted) << ", lasttime "
            << entry.lastSegmentAcceptedTime << " )";
    return out;
}

ZephNotificationData& EntryOf(ZephNotificationDataList& list, std::string_view name) {
    for (ZephNotificationData& entry : list.lst)
        if (entry.zephSegmentName == name) return entry;
    return list.lst.emplace_back(ZephNotificationData{.zephSegmentName = tuva::string8_t(name)});
}

ZephNotificationData CurrentEntry(const ZephNotificationDataList& list) {
    const auto entry =
        std::ranges::find(list.lst, list.currentSegmentName, &ZephNotificationData::zephSegmentName);
    return list.currentSegmentName.empty() || entry == list.lst.end() ? ZephNotificationData() : *entry;
}

class ZEPHMonitorLogic final
    : public Logic<ZEPHMonitorLogic, ManagedByHost, Requires<IProductHotfix>, Publishes<IZEPHMonitor>,
                   Listens<tuva::IZephSegmentEvents>,
                   CreatedBy<IStartupDelayedEvent, ICustomizeServiceSettingsEvent, IAlertAppearanceEvent>,
                   Fires<ISwitchedZephSegmentEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xEE33C482};
    static constexpr char kName[] = "ZEPHMonitorLogic";
    using Logic::Logic;

    void ResolveDependencies() override {}  // the hotfix is needed only when the client starts

    result_t OnStartupDelayed() override {
        return Guarded([&] {
            std::scoped_lock lock(startupLock_);
            // Subscribe before querying the segment, so that no switch is missed.
            const result_t subscribed = Subscribe<tuva::IZephSegmentEvents>();
            const ZephNotificationDataList list = segments_;
            TUVA_TRACE(tracer(), 700) << "notificationDataList on startup: " << list;
            const ZephNotificationData last = CurrentEntry(list);
            const std::optional<ZephSegment> now = QuerySegment();
            if (now && now->name != last.zephSegmentName && last.zephSegment != ZephSegmentKind::Unset) {
                Record(*now);
                TUVA_TRACE(tracer(), 700) << "new segment on startup is \"" << now->name << "\"";
                if (now->notification) CheckAlert();
            } else if (last.zephSegment == ZephSegmentKind::National && list.lst.size() > 1) {
                CheckAlert();
            }
            tuva::Check(subscribed);
        });
    }

    result_t OnSegmentSwitched(const std::optional<ZephSegment>& before,
                               const std::optional<ZephSegment>& now) override {
        return Guarded([&] {
            std::scoped_lock lock(startupLock_);
            TUVA_TRACE(tracer(), 700) << "ZEPH segment switched. old: " << before << ", new: " << now;
            if (!now || (before && before->name == now->name)) return tuva::sOk;
            Record(*now);
            if (!before) return tuva::sOk;
            const result_t left = LeaveNotGlobalSegment(true);
            if (!now->notification) return left;
            tuva::Check(left);
            CheckAlert();
            return tuva::sOk;
        });
    }

    result_t AcceptSegment(ZephSegmentKind kind, std::string_view name) override {
        return Guarded([&] {
            RecordAcceptance(kind, name);
            return LeaveNotGlobalSegment(true);
        });
    }

    result_t OnCustomizeServiceSettings(std::u16string_view service, tuva::any_struct_t& settings) override {
        auto* const client = settings.As<tuva::ZephClientSettings>();
        if (service == tuva::kZephClientService && client)
            std::ignore = Guarded([&] { client->productHotfix = Hotfix(); });
        return tuva::sOk;
    }

    result_t OnAdjustAppearance(ost::Serializable& alert, ost::ActionId, ost::GuiId*,
                                bool& waitForGui) override {
        if (alert.isBasedOn(ost::cZephSegmentQuestion::kTypeId)) waitForGui = true;
        return tuva::sOk;
    }

private:
    class SwitchedZephSegmentCallback final : public tuva::Implements<IActionRequestCallback> {
    public:
        SwitchedZephSegmentCallback(std::weak_ptr<LogicBase> monitor, tuva::string8_t segment,
                                    std::uint64_t alert)
            : monitor_(std::move(monitor)), segment_(std::move(segment)), alert_(alert) {}

        result_t OnRequestCompleted(result_t result, const tuva::any_struct_t&) override {
            const auto monitor = std::static_pointer_cast<ZEPHMonitorLogic>(monitor_.lock());
            if (!monitor) return tuva::sOk;
            constexpr char kPrefix[] = "[SwitchedZephSegmentCallback] ";
            if (result != tuva::sOk) {
                TUVA_TRACE(monitor->tracer(), 500) << kPrefix << "Unexpected result: " << result;
                return tuva::sOk;
            }
            TUVA_TRACE(monitor->tracer(), 700) << kPrefix << "Accept national ZEPH segment";
            return monitor->OnAccepted(segment_, alert_);
        }

        tuva::any_struct_t request{AskSwitchedZEPHSegmentRequest()};

    private:
        const std::weak_ptr<LogicBase> monitor_;
        const tuva::string8_t segment_;
        const std::uint64_t alert_;
    };

    std::optional<ZephSegment> QuerySegment() const {
        const auto client = tuva::TryGet<tuva::IZephSegmentQuery>(*context().locator);
        ZephSegment segment;
        return client && Succeeded(client->GetSegment(segment)) ? std::optional(segment) : std::nullopt;
    }

    void Record(const ZephSegment& segment) {
        std::scoped_lock lock(generalLock_);
        ZephNotificationDataList list = segments_;
        EntryOf(list, segment.name).zephSegment =
            segment.notification ? ZephSegmentKind::National : ZephSegmentKind::Global;
        list.currentSegmentName = segment.name;
        segments_ = list;
    }

    void RecordAcceptance(ZephSegmentKind kind, std::string_view name) {
        TUVA_TRACE(tracer(), 700) << "Accept segment " << static_cast<std::uint32_t>(kind);
        std::scoped_lock lock(generalLock_);
        ZephNotificationDataList list = segments_;
        EntryOf(list, name) = {kind, tuva::string8_t(name), true, tuva::DateTime::Now()};
        segments_ = list;
    }

    // Called with `startupLock_` held.
    void CheckAlert() {
        const ZephNotificationData entry = CurrentEntry(segments_);
        // Check both directions: the clock may have been ahead at the acceptance.
        const auto age =
            static_cast<std::int64_t>(tuva::DateTime::Now().ticks() - entry.lastSegmentAcceptedTime.ticks());
        if (entry.accepted && std::abs(age) <= kAcceptanceLifetime) return;
        Fire(&ISwitchedZephSegmentEvents::OnSwitchedZephSegment, ZephSegmentKind::National,
             entry.zephSegmentName);
        if (IsAlertPending()) return;

        InterfacePtr<IModernAlertsSink> requestResolver;
        if (Failed(tuva::TraceFailure(tracer(),
                                      tuva::GetInterfaceNoThrow(*context().locator, requestResolver),
                                      "tuva::GetInterface(GetServiceLocator(), requestResolver.Ref())")) ||
            IsStopping())
            return;
        const auto callback =
            tuva::Make<SwitchedZephSegmentCallback>(GetWeakSelf(), entry.zephSegmentName, ++alerts_);
        InterfacePtr<IActionRequest> alert;
        if (Failed(tuva::TraceFailure(tracer(),
                                      requestResolver->ResolveAsync({kQuestionQueue, kQuestionQueue},
                                                                    callback->request, callback.get(), alert),
                                      "requestResolver->ResolveAsync(taskDescriptor, "
                                      "callback->GetAnyPtrFromRequest(), callback, pendingAlert.Ref())")))
            return;
        std::scoped_lock lock(generalLock_);
        TUVA_TRACE(tracer(), 800) << "new alert " << alert.get();
        std::swap(pendingAlert_, alert);
    }

    bool IsAlertPending() {
        std::scoped_lock lock(generalLock_);
        if (!pendingAlert_) return false;
        std::ignore =
            tuva::TraceFailure(tracer(), tuva::eAlreadyDone,
                               "m_pendingAlert ? result_t(tuva::eAlreadyDone) : result_t(tuva::sOk)");
        TUVA_TRACE(tracer(), 300) << "Alert already showed";
        return true;
    }

    // A late answer applies to its own segment, and doesn't close the next question.
    result_t OnAccepted(std::string_view segment, std::uint64_t alert) {
        return Guarded([&] {
            std::scoped_lock lock(startupLock_);
            RecordAcceptance(ZephSegmentKind::National, segment);
            return alert == alerts_ ? LeaveNotGlobalSegment(false) : tuva::sOk;
        });
    }

    result_t LeaveNotGlobalSegment(bool cancelAlert) {
        std::unique_lock lock(generalLock_);
        const InterfacePtr<IActionRequest> alert = std::move(pendingAlert_);
        lock.unlock();
        TUVA_TRACE(tracer(), 700) << "LeaveNotGlobalZEPHSegment " << alert.get() << ", cancelAlert "
                                  << YesOrNo(cancelAlert);
        Fire(&ISwitchedZephSegmentEvents::OnSwitchedZephSegment, ZephSegmentKind::Global, std::string_view());
        return alert && cancelAlert ? alert->Revoke() : tuva::sOk;
    }

    tuva::string16_t Hotfix() {
        std::unique_lock lock(generalLock_);
        if (hotfix_) return *hotfix_;
        lock.unlock();
        tuva::string16_t text;
        tuva::Check(Get<IProductHotfix>().GetFullHotfixName(text));
        lock.lock();
        return hotfix_.emplace(std::move(text));
    }

    PersistentParam<ZephNotificationDataList> segments_{*this, "ZephNotificationDataList"};
    InterfacePtr<IActionRequest> pendingAlert_;
    std::optional<tuva::string16_t> hotfix_;

    std::mutex startupLock_;
    std::uint64_t alerts_ = 0;  // questions so far; under `startupLock_`
};

}  // namespace

extern const LogicRegistryRecord kZephMonitorLogic = LogicRegistryRecord::Of<ZEPHMonitorLogic>();

}  // namespace bl::network
