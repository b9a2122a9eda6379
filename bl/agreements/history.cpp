/*
 * Builds records of the user's answers and sends stored ones as statistics. GatherAdditionalInfo
 * and MakeHistoryRecord produce a record, and SendHistory later passes each one to Send. There,
 * StoredInfoProvider answers requests for additional data with what was saved in the record, so
 * that a late send still describes the system as it was.
 */
#include "history.h"

#include <algorithm>

#include "diagnostics.h"
#include "tuva/host/statistics.h"

namespace licensing::agreements {
namespace {

using tuva::result_t;

constexpr char16_t kStreamId[] = u"0x1413ab69";  // the ID of the record

// OsStatisticInfo, ProductStatisticInfo, and a record that neither the module nor this host provides.
constexpr std::uint32_t kAddons[] = {0xBD8F6221, 0x0490077B, 0x9EED5951};

// Provides what was stored with a record, and current values for everything else.
class StoredInfoProvider final : public tuva::Implements<IZephAdditionalInfoProvider> {
public:
    StoredInfoProvider(tuva::IServiceLocator& locator, tuva::vector_t<AdditionalInfo> addons)
        : current_(tuva::TryGet<tuva::IStatisticInfoProvider>(locator)), addons_(std::move(addons)) {}

    result_t GetAdditionalInfo(tuva::SerId id, tuva::vector_t<std::uint8_t>& bytes) override {
        const auto stored = std::ranges::find(addons_, static_cast<std::uint32_t>(id), &AdditionalInfo::id);
        // An ID that wasn't stored gets its current value. Without a provider of current values,
        // the result is sFalse and `bytes` stays unchanged.
        if (stored == addons_.end()) return current_ ? current_->GetInfo(id, bytes) : tuva::sFalse;
        return tuva::Guarded(tuva::ModuleTracer(), [&] { bytes = stored->data; });
    }

private:
    const tuva::InterfacePtr<tuva::IStatisticInfoProvider> current_;
    const tuva::vector_t<AdditionalInfo> addons_;
};

bool Send(tuva::IServiceLocator& locator, tuva::IZephSendChecker& checker,
          const StatisticsHistoryRecord& record) {
    // The provider gets its own copy of the addons, so it doesn't depend on the record's lifetime.
    // A record without addons passes null.
    const auto source =
        record.addons.empty() ? nullptr : tuva::Make<StoredInfoProvider>(locator, record.addons);
    tuva::InterfacePtr<tuva::IStatisticsStreamSender> sender;
    // Only sOk lets the sender be used; other success codes of GetSender count as not sent. For
    // Send itself, any success code is enough.
    return checker.GetSender(kStreamId, source.get(), sender) == tuva::sOk &&
           Succeeded(sender->Send({&record.statistic, &tuva::DescriptorOf<AgreementAcceptanceStatistic>()}));
}

}  // namespace

tuva::vector_t<AdditionalInfo> GatherAdditionalInfo(tuva::IServiceLocator& locator) {
    tuva::vector_t<AdditionalInfo> addons;
    const auto provider = tuva::TryGet<tuva::IStatisticInfoProvider>(locator);
    if (!provider) return addons;
    // IDs without data are skipped rather than stored empty, so StoredInfoProvider later falls
    // back to current values for them.
    for (const std::uint32_t id : kAddons)
        if (AdditionalInfo addon{id}; provider->GetInfo(tuva::SerId{id}, addon.data) == tuva::sOk)
            addons.push_back(std::move(addon));
    return addons;
}

StatisticsHistoryRecord MakeHistoryRecord(const AgreementTable& table,
                                          tuva::vector_t<AdditionalInfo> addons) {
    StatisticsHistoryRecord record{.addons = std::move(addons)};
    // Includes entries that aren't accepted, so each record shows the whole state and not just the
    // last change.
    for (const AgreementEntry& entry : table.entries())
        record.statistic.acceptanceFacts.push_back(
            {entry.id, entry.version, entry.IsAccepted(), entry.modificationTime});
    return record;
}

void SendHistory(tuva::IServiceLocator& locator, AgreementTable& table, StatisticsHistory& history) {
    const auto checker = Require<tuva::IZephSendChecker>(locator, "Failed to get ZEPH SendChecker");
    for (StatisticsHistoryRecord& record : history.records) {
        // Erases from the history itself, so these facts stay removed even if sending fails. A
        // record left without facts is still sent.
        std::erase_if(record.statistic.acceptanceFacts, [&](const AcceptanceFact& fact) {
            return !table.Find(fact.agreementId, fact.version);
        });
        // A failure doesn't stop the loop: if the second of three records fails, the counts of the
        // first and third still rise by one.
        if (Send(locator, *checker, record)) ++record.sentCount;
    }
}

}  // namespace licensing::agreements
