// Tracks the active hotfixes. A new hotfix becomes active after a reboot, not when only the product restarts.
#include "bl/core/product_hotfix.h"

#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_info.h"
#include "bl/statistics/error_info_sender.h"
#include "bl/updater/hotfix_events.h"
#include "bl/updater/updater_events.h"
#include "tuva/host/latest_binaries.h"
#include "tuva/host/system_info.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/resumable_marker.h"

namespace bl::patches {
namespace {

using namespace product_platform;
using qmxmain::IServiceUsingLatestBinaries;
using statistics::IErrorInfoStatisticsSender;
using tuva::result_t;
using tuva::string16_t;

constexpr std::uint32_t kOutdatedBinariesError = 0x65A07AA5;

// Returns the names in a list such as "a.b".
std::set<std::u16string_view> NamesIn(std::u16string_view list) {
    const auto pieces = tuva::text::Split(list, u".");
    std::set names(pieces.begin(), pieces.end());
    names.erase(u"");
    return names;
}

string16_t Normalize(std::u16string_view list) {
    string16_t normal;
    for (const std::u16string_view name : NamesIn(list))
        normal.append(normal.empty() ? u"" : u".").append(name);
    return normal;
}

bool IsPatchCategory(std::u16string_view component) {
    return component == product_info::GetProductInfo().updateProductId;
}

class ProductHotfix final
    : public Logic<
          ProductHotfix, Requires<IBl>, MayUse<IErrorInfoStatisticsSender>,
          Uses<tuva::ISystemInfoProvider, IServiceUsingLatestBinaries>, Publishes<IProductHotfix>,
          Listens<::updater::IUpdateEvents>,
          CreatedBy<IProductReadyEvent, IHotfixUpdateStartedEvent, IHotfixUpdateFinishedEvent, IStartupEvent>,
          Fires<IHotfixAppliedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xCF4DD8DE};
    static constexpr char kName[] = "ProductHotfix";

    explicit ProductHotfix(Context context) : Logic(std::move(context)) {
        std::ignore = Subscribe<::updater::IUpdateEvents>();
    }

    // --- Queries

    result_t GetFullHotfixName(string16_t& names) override {
        names.clear();
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            CheckPending();
            names = productHotfix_.Get();
        });
    }

    result_t GetLastHotfixName(string16_t& name) override {
        const result_t result = GetFullHotfixName(name);
        if (const std::size_t dot = name.rfind(u'.'); dot != name.npos) name.erase(0, dot + 1);
        return result;
    }

    bool IsNotUsingLatestBinaries() override {
        if (auto* const service = Find<IServiceUsingLatestBinaries>())
            return service->IsNotUsingLatestBinaries();
        TUVA_TRACE(tracer(), 700) << "qmxmain::IServiceUsingLatestBinaries is not available.";
        return false;
    }

    bool CheckFailedByNotUsingLatestBinaries() override {
        if (!IsNotUsingLatestBinaries()) return false;
        auto* const system = Find<tuva::ISystemInfoProvider>();
        if (std::uint32_t mode = 0; system && Succeeded(system->GetDiagnosticMode(mode)) && mode != 0)
            tuva::windows::RaiseResumableMarker();
        wasFailedByNotUsingLatestBinaries_ = true;
        return true;
    }

    // --- Product startup

    result_t OnProductReady() override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Service using latest binaries";
            if (auto* const service = Find<IServiceUsingLatestBinaries>())
                service->OnServiceUsingLatestBinaries();
            std::scoped_lock lock(generalLock_);
            serviceReady_ = true;
            CheckPending();
        });
    }

    result_t OnStartup(bool) override {
        return Guarded([&] {
            std::unique_lock lock(generalLock_);
            const auto applied = newlyAppliedHotfixes_;
            lock.unlock();
            for (const string16_t& name : applied) Fire(&IHotfixAppliedEvent::OnHotfixApplied, name);
            ReportEarlierFailure();
        });
    }

    // --- Updates

    result_t OnHotfixUpdateStarted() override {
        TUVA_TRACE(tracer(), 700) << "Hotfix update started: service binaries may be modified";
        return tuva::sOk;
    }

    result_t OnHotfixUpdateFinished(std::u16string_view names) override {
        TUVA_TRACE(tracer(), 700) << "Hotfix update finished: updated binaries for " << names;
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            const string16_t active = productHotfix_, pending = productHotfixNew_;
            const string16_t combined =
                Normalize((pending.empty() ? active : pending) + u'.' + string16_t(names));
            if (combined != active) productHotfixNew_ = combined;
        });
    }

    result_t ComponentInstalling(std::u16string_view name) override {
        return Guarded([&] {
            if (!IsPatchCategory(name)) return;
            TUVA_TRACE(tracer(), 700)
                << "Installing NTR patch category " << name << ". Service binaries might be modified.";
        });
    }

    result_t CheckingComponentUpdate(const ::updater::ComponentUpdate& update) override {
        return Guarded([&] {
            if (!IsPatchCategory(update.componentName)) return;
            const auto binary = std::ranges::find_if(update.files, &::updater::FileRecord::ReplacesBinary);
            if (binary == update.files.end()) return;
            const string16_t path = tuva::filesystem::JoinPath(binary->folder, binary->fileName);
            TUVA_TRACE(tracer(), 700) << "At least " << path << " has been updated by NTR patch category!";
            binariesUpdated_ = true;
        });
    }

    result_t ComponentInstalled(std::u16string_view name) override {
        return Guarded([&] {
            if (!IsPatchCategory(name)) return;
            TUVA_TRACE(tracer(), 700) << "Installed NTR patch category " << name;
            if (!binariesUpdated_) return;
            if (auto* const service = Find<IServiceUsingLatestBinaries>()) service->OnBinariesUpdated();
        });
    }

private:
    // Requires `generalLock_`. This can't deadlock, because `GetStartKind` takes no lock.
    void CheckPending() {
        if (pendingProcessed_ || !serviceReady_) return;
        StartupType start = StartupType::Unknown;
        Get<IBl>().GetStartKind(start);
        if (start != StartupType::NotFirstStartInSession) ActivatePending();
        pendingProcessed_ = true;
    }

    void ActivatePending() {
        const string16_t old = productHotfix_, pending = productHotfixNew_;
        if (pending.empty()) return;
        // Keep the pending list for the next start if storing the active list fails.
        if (Succeeded(productHotfix_.Set(pending))) productHotfixNew_ = string16_t();
        TUVA_TRACE(tracer(), 700) << "New hotfix applied and active: " << pending;
        const auto known = NamesIn(old);
        for (const std::u16string_view name : NamesIn(pending))
            if (!known.contains(name)) newlyAppliedHotfixes_.emplace_back(name);
    }

    void ReportEarlierFailure() {
        if (!wasFailedByNotUsingLatestBinaries_) return;
        if (auto* const sender = Find<IErrorInfoStatisticsSender>()) {
            std::ignore = sender->SendErrorInfo({.error_type = 1, .error_detail = kOutdatedBinariesError});
        } else {
            TUVA_TRACE(tracer(), 700) << "product_platform::bl::IErrorInfoStatisticsSender is not available.";
        }
        wasFailedByNotUsingLatestBinaries_ = false;
    }

    // Guarded by `generalLock_`:
    bool pendingProcessed_ = false;
    bool serviceReady_ = false;
    std::vector<string16_t> newlyAppliedHotfixes_;
    PersistentParam<string16_t> productHotfix_{*this, {"", "ProductHotfix"}};
    PersistentParam<string16_t> productHotfixNew_{*this, {"", "ProductHotfixNew"}};  // empty: none pending

    PersistentParam<bool> wasFailedByNotUsingLatestBinaries_{*this,
                                                             {"", "WasFailedByNotUsingLatestBinaries"}};
    std::atomic<bool> binariesUpdated_ = false;
};

}  // namespace

extern const LogicRegistryRecord kProductHotfix = LogicRegistryRecord::Of<ProductHotfix>();

}  // namespace bl::patches
