// Records what happens to in-product messages as feature usage, and collects the user's actions on them for
// the message engine.
#include <map>
#include <set>

#include "bl/agreements/agreements_service.h"
#include "bl/agreements/feature_permission.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_sync_data.h"
#include "bl/core/scheduler.h"
#include "bl/ipm/news_items.h"
#include "bl/statistics/ipm_statistics.h"
#include "bl/statistics/ipm_technical_usage.h"
#include "bl/statistics/statistics_product_info.h"
#include "bl/statistics/statistics_sender.h"
#include "tuva/expect.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"

namespace bl::statistics {
namespace {

using namespace product_platform;
using licensing::agreements::IFeatureAllowedChecker;
using tuva::result_t;
using tuva::sOk;
using tuva::string8_t;
using Action = IpmStatisticAction;
using Place = IpmStatisticPlace;

constexpr std::uint32_t kFlushSchedule = 0xEBE67C6A;
constexpr std::uint32_t kDefaultFlushSeconds = 1800;
constexpr std::uint32_t kBatchSize = 100;
constexpr std::size_t kMostContents = 500;

constexpr char kButtonStream[] = "ApplicationButton", kReadStream[] = "ContentRead",
               kLicenseStream[] = "LicenseNotification";

constexpr std::pair<Action, const char*> kActions[] = {
    {Action::ContentReady, "ContentReady"},
    {Action::ContentQueuedInNotificationQueue, "ContentQueuedInNotificationQueue"},
    {Action::DisableShowContent, "NotQueuedByBL.DisableShowContent"},
    {Action::DeclinedNews, "NotQueuedByBL.DeclinedNews"},
    {Action::MarketplaceWrongOfferSchedule, "NotQueuedByBL.MarketplaceWrongOfferSchedule"},
    {Action::MaxRepeatCount, "NotQueuedByBL.MaxRepeatCount"},
    {Action::DontShowAgain, "NotQueuedByBL.DontShowAgain"},
    {Action::MarketplaceOfferMinFreePercent, "NotQueuedByBL.MarketplaceOfferMinFreePercent"},
    {Action::MarketplacePromoBaseOfferNotFoundByOfferId,
     "NotQueuedByBL.MarketplacePromoBaseOfferNotFoundByOfferId"},
    {Action::MarketplaceNotificationOverridedByPromoContent,
     "NotQueuedByBL.MarketplaceNotificationOverridedByPromoContent"},
    {Action::MarketplacePromoNotificationSuppressedByAnotherPromo,
     "NotQueuedByBL.MarketplacePromoNotificationSuppressedByAnotherPromo"},
    {Action::Upao, "NotQueuedByBL.UPAO"},
    {Action::NotQueuedBalloonSilent, "NotQueuedByBL.ZIVABaloonSilent"},
    {Action::RelatedContentAbsent, "NotQueuedByBL.RelatedContentAbsent"},
    {Action::Tfu, "RemovedFromUIQueue.TFU"},
    {Action::PostponedByDnd, "RemovedFromUIQueue.PostponedByDND"},
    {Action::Revoked, "RemovedFromUIQueue.Revoked"},
    {Action::NotRelevant, "RemovedFromUIQueue.NotRelevant"},
    {Action::MessageBoxAlreadyShown, "RemovedFromUIQueue.MessageBoxAlreadyShown"},
    {Action::DashboardIsNotOpened, "RemovedFromUIQueue.DashboardIsNotOpened"},
    {Action::RemovedBalloonSilent, "RemovedFromUIQueue.ZIVABaloonSilent"},
    {Action::PostponedByMissingInternetConnection, "RemovedFromUIQueue.PostponedByMissingInternetConnection"},
    {Action::DeclinedPersonalMarketingMessages, "RemovedFromUIQueue.DeclinedPersonalMarketingMessages"},
    {Action::PostponedByGameMode, "RemovedFromUIQueue.PostponedByGameMode"},
};
constexpr std::pair<Place, const char16_t*> kPlaces[] = {{Place::ProductWindow, u"ProductWindow"},
                                                         {Place::MessageBox, u"MessageBox"},
                                                         {Place::Balloon, u"Balloon"},
                                                         {Place::Statistics, u"Statistics"}};

template <class Code, class Text, std::size_t kSize>
Text TextOf(const std::pair<Code, Text> (&table)[kSize], Code code) {
    const auto row = std::ranges::find(table, code, &std::pair<Code, Text>::first);
    tuva::Check(row == std::end(table) ? tuva::eNotFound : sOk);
    return row->second;
}

// --- Content IDs in payloads. The engine's payloads are known only by their descriptors.

using ContentIds = std::vector<std::string_view>;

// Returns null if the field isn't a narrow text, or if an optional text is missing.
const string8_t* TextIn(tuva::anydescrptr_t payload, const tuva::SerObjFieldInfo& field) {
    if (field.structure || tuva::FieldType{field.type} != tuva::FieldType::String8) return nullptr;
    const void* const member = static_cast<const char*>(payload.object) + field.offset;
    if (!field.container) return static_cast<const string8_t*>(member);
    if (!(field.flags & tuva::kOptionalField)) return nullptr;
    const auto& optional = *static_cast<const std::optional<string8_t>*>(member);
    return optional ? &*optional : nullptr;
}

// Returns the first text field with "contentId" in its name.
const string8_t* FindContentId(tuva::anydescrptr_t payload, std::span<const tuva::SerObjFieldInfo> fields) {
    for (const tuva::SerObjFieldInfo& field : fields) {
        const string8_t* const text = TextIn(payload, field);
        if (text && tuva::text::ToLowerAscii(field.name).find("contentid") != string8_t::npos) return text;
    }
    return nullptr;
}

ContentIds Only(const string8_t* id) {
    tuva::Check(id ? sOk : tuva::eInvalidType);
    return {*id};
}

ContentIds FirstField(tuva::anydescrptr_t payload) {
    const auto fields = payload.descriptor->fields;
    return Only(fields.empty() ? nullptr : TextIn(payload, fields.front()));
}

ContentIds NamedField(tuva::anydescrptr_t payload) {
    return Only(FindContentId(payload, payload.descriptor->fields));
}

ContentIds SecondIdIfSet(tuva::anydescrptr_t payload) {
    const ContentIds first = FirstField(payload);
    const string8_t* const second = FindContentId(payload, payload.descriptor->fields.subspan(1));
    return second ? Only(second) : first;
}

ContentIds AutoOpening(std::span<const ::ipm::GenericNewsItem> items) {
    ContentIds ids;
    for (const ::ipm::GenericNewsItem& item : items)
        if (item.isAutoOpen) ids.push_back(item.contentId);
    return ids;
}

ContentIds OneNewsItem(tuva::anydescrptr_t payload) {
    return AutoOpening({static_cast<const ::ipm::GenericNewsItem*>(payload.object), 1});
}

ContentIds NewsOfBalloon(tuva::anydescrptr_t payload) {
    return AutoOpening({&static_cast<const ::ipm::NewsBalloonItem*>(payload.object)->item, 1});
}

ContentIds NewsOfList(tuva::anydescrptr_t payload) {
    return AutoOpening(static_cast<const ::ipm::NewsBalloonList*>(payload.object)->items);
}

struct ContentType {
    tuva::SerId id;
    Place place;
    ContentIds (*contents)(tuva::anydescrptr_t payload);
};
constexpr ContentType kContentTypes[] = {
    {tuva::SerId{0x248EB34F}, Place::Balloon, NamedField},
    {tuva::SerId{0x607E6B27}, Place::Balloon, NamedField},
    {tuva::SerId{0x68CACCE9}, Place::MessageBox, FirstField},
    {tuva::SerId{0x6D1C80B8}, Place::MessageBox, FirstField},
    {::ipm::NewsBalloonList::kSerId, Place::Balloon, NewsOfList},
    {tuva::SerId{0x70CC3A77}, Place::MessageBox, FirstField},
    {tuva::SerId{0x8096876B}, Place::Balloon, FirstField},
    {tuva::SerId{0x847351B3}, Place::MessageBox, SecondIdIfSet},
    {::ipm::GenericNewsItem::kSerId, Place::ProductWindow, OneNewsItem},
    {tuva::SerId{0xA213624D}, Place::Balloon, FirstField},
    {::ipm::NewsItem::kSerId, Place::Balloon, FirstField},
    {::ipm::NewsBalloonItem::kSerId, Place::Balloon, NewsOfBalloon},
    {tuva::SerId{0xD7CDDDFF}, Place::MessageBox, NamedField},
    {tuva::SerId{0xE0AE7E1F}, Place::MessageBox, NamedField},
    {tuva::SerId{0xEB93C3EB}, Place::Balloon, FirstField},
    {tuva::SerId{0xF989F289}, Place::MessageBox, NamedField},
};

class IpmStatisticsLogic final
    : public Logic<IpmStatisticsLogic, ManagedByHost, Requires<IScheduler>, Uses<IFeatureAllowedChecker>,
                   Serves<IIpmStatistics, IIpmStatisticsSender>,
                   Follows<agreements::IAgreementFactRegisteredEvent>,
                   CreatedBy<IProductStateChangedEvent, IGoingToStopEvent, ISetSettingsEvent,
                             IProductSettingsChangedEvent, IScheduledEvent, IInitFinishedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xB6A39A02};
    static constexpr char kName[] = "ipm_stat";

    explicit IpmStatisticsLogic(Context context) : Logic(std::move(context)) {
        Get<IFeatureAllowedChecker>();
    }

    // --- Events of messages

    result_t SendForContent(Action action, tuva::anydescrptr_t payload) override {
        if (!payload.object || !payload.descriptor) return sOk;
        const auto type = std::ranges::find(kContentTypes, payload.descriptor->id, &ContentType::id);
        if (type == std::end(kContentTypes)) return sOk;
        const bool isShownNowhere = action == Action::ContentReady || action == Action::DisableShowContent;
        return Guarded([&] {
            for (const std::string_view id : type->contents(payload))
                Record(isShownNowhere ? Place::Statistics : type->place, action, id);
        });
    }

    result_t Send(Place place, Action action, std::string_view contentId) override {
        return Guarded([&] { Record(place, action, contentId); });
    }

    // --- The user's actions

    result_t SendApplicationButtonShown(std::string_view content, std::string_view button) override {
        return Gather(kButtonStream, &IpmStatDataFactory::ApplicationButtonShow, content, button);
    }
    result_t SendApplicationButtonClicked(std::string_view content, std::string_view button) override {
        return Gather(kButtonStream, &IpmStatDataFactory::ApplicationButtonClick, content, button);
    }
    result_t SendContentRead(const tuva::vector_t<string8_t>& contents) override {
        return Gather(kReadStream, &IpmStatDataFactory::ContentRead, contents);
    }
    result_t SendLicenseNotificationShown(std::optional<IpmPlacement> placement,
                                          std::string_view content) override {
        return Gather(kLicenseStream, &IpmStatDataFactory::LicenseNotificationShow, placement, content);
    }
    result_t SendLicenseNotificationClicked(std::optional<IpmPlacement> placement, std::string_view content,
                                            std::string_view button) override {
        return Gather(kLicenseStream, &IpmStatDataFactory::LicenseNotificationClick, placement, content,
                      button);
    }

    // --- Events of the product

    result_t OnInitFinished() override {
        if (isInited_) return sOk;
        return Guarded([&] {
            std::ignore = productInfo_.Initialise();
            std::scoped_lock lock(generalLock_);
            factory_.emplace(*context().locator);
            ApplyFlushSettings();
            isInited_ = true;
            TUVA_TRACE(tracer(), 700) << "ipm statistics initialization finished";
        });
    }

    result_t OnSetSettings(const ost::Serializable& settings) override {
        std::scoped_lock lock(generalLock_);
        StoreFlushPeriod(settings);
        return sOk;
    }

    result_t OnProductSettingsChanged(const ost::Serializable&, const ost::Serializable& now) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            if (StoreFlushPeriod(now)) ApplyFlushSettings();
        });
    }

    result_t OnProductStateChanged(const ProductStateChange&) override {
        TUVA_TRACE(tracer(), 700) << "OnProductStateChanged: status is changed";
        return productInfo_.UpdateDynamicData();
    }

    result_t OnScheduledEvent(std::uint32_t id) override { return id == kFlushSchedule ? Flush() : sOk; }

    // The engine drops refused statistics. If kept here, they could be sent after the next consent.
    result_t OnAgreementFactRegistered(const agreements::AgreementAcceptanceFact& fact) override {
        return fact.accepted ? sOk : Flush();
    }

    result_t OnGoingToStop() override {
        {
            std::scoped_lock lock(generalLock_);
            factory_.reset();
        }
        std::ignore = Guarded([&] { std::ignore = Get<IScheduler>().Remove(kFlushSchedule); });
        return Flush();
    }

private:
    IpmTechnicalUsage OpenTechnicalUsage() const {
        tuva::InterfacePtr<IFeatureUsageControlFactory> factory;
        tuva::InterfacePtr<IStructuredFeatureUsageControl> control;
        const auto feature = tuva::text::Cast<tuva::string16_t>(IpmTechnicalUsage::kFeature);
        if (Succeeded(TUVA_TRY(tracer(), tuva::GetInterfaceNoThrow(*context().locator, factory))))
            std::ignore = TUVA_TRY(tracer(), factory->CreateStructuredFeatureUsageControl(feature, control));
        return {std::move(control), context().threadPool};
    }

    void Record(Place place, Action action, std::string_view contentId) {
        if (!technical_.HasControl()) return;
        const char16_t* const placeText = TextOf(kPlaces, place);
        IpmStatisticRecord record{TextOf(kActions, action), string8_t(contentId)};
        if (!RecordOnce(record.contentId, place, action)) return;
        TUVA_TRACE(tracer(), 700) << "Send '" << IpmTechnicalUsage::kFeature << "' statistics for contentId "
                                  << contentId;
        std::ignore = technical_.Add(placeText, std::move(record));
    }

    // Returns false if it was already recorded.
    bool RecordOnce(const string8_t& contentId, Place place, Action action) {
        std::scoped_lock lock(recordedLock_);
        if (recorded_.size() >= kMostContents && !recorded_.contains(contentId)) recorded_.clear();
        return recorded_[contentId].emplace(place, action).second;
    }

    bool IsAllowed(std::uint32_t stream) {
        if (!tuva::Expect(tracer(), isInited_, "m_isInited.load(std::memory_order_acquire)")) {
            TUVA_TRACE(tracer(), 300) << "Statistics gathering isn't ready";
            return false;
        }
        if (stream == 0) return true;
        const result_t allowed = Get<IFeatureAllowedChecker>().IsFeatureAllowed(stream);
        if (Failed(allowed)) {
            TUVA_TRACE(tracer(), 300) << "IsFeatureAllowed error " << tuva::trace::WriteHex32{Code(allowed)};
        }
        return allowed == sOk;
    }

    template <class Build, class... Arguments>
    result_t Gather(std::string_view stream, Build build, const Arguments&... arguments) {
        return Guarded([&] {
            if (!IsAllowed(tuva::StatisticsStreamId(stream))) {
                TUVA_TRACE(tracer(), 700) << "IPM " << stream << " statistic gathering is disallowed";
                return tuva::sFalse;
            }
            std::scoped_lock lock(generalLock_);  // held to the end: nothing may follow the last flush
            if (!factory_) return sOk;
            string8_t text = std::invoke(build, *factory_, arguments...);
            std::ignore = Guarded([&] { pending_.Add(std::move(text)); });  // returns 0 even if sending fails
            return sOk;
        });
    }

    result_t Flush() {
        TUVA_TRACE(tracer(), 700) << "IPM UI statistics flushed by timeout";
        return Guarded([&] { pending_.Flush(); });
    }

    // Both need generalLock_, so that the schedule uses the latest period.
    bool StoreFlushPeriod(const ost::Serializable& record) {
        const auto* const settings = ost::Cast<ost::cBLSettingsBase>(&record);
        return settings &&
               std::exchange(flushSeconds_, settings->ipmUiStatFlushing) != settings->ipmUiStatFlushing;
    }

    void ApplyFlushSettings() {
        TUVA_TRACE(tracer(), 700) << "Apply settings: IpmUIStatFlushing with timeout = " << flushSeconds_
                                  << " seconds";
        const std::chrono::seconds period(flushSeconds_);
        const auto flushing =
            Schedule(kFlushSchedule, "IpmUIStatFlushing").OnceAfter(period).RepeatEverySeconds(period);
        std::ignore = TUVA_TRY(tracer(), Get<IScheduler>().Add(flushing));
    }

    const IpmTechnicalUsage technical_ = OpenTechnicalUsage();
    IpmStatBatch pending_{IpmStatSender(*context().locator), kBatchSize};
    StatisticsProductInfo productInfo_{*context().locator};
    std::atomic<bool> isInited_ = false;

    std::mutex recordedLock_;
    std::map<string8_t, std::set<std::pair<Place, Action>>> recorded_;

    // Guarded by generalLock_:
    std::optional<IpmStatDataFactory> factory_;  // from the initialization to the stop
    std::uint32_t flushSeconds_ = kDefaultFlushSeconds;
};

}  // namespace

extern const LogicRegistryRecord kIpmStatisticsLogic = LogicRegistryRecord::Of<IpmStatisticsLogic>();

}  // namespace bl::statistics
