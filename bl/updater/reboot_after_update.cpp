// Collects the restarts that updated files require. Requests each kind at most once, when the run ends.
#include "bl/updater/reboot_after_update.h"

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/reboot_manager.h"
#include "bl/updater/updater_events.h"
#include "tuva/letter_case.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;

enum RebootStatus : std::uint32_t { kGui = 1, kService = 2, kOs = 4, kSilent = 8 };

struct RestartRequest {
    string16_t componentName;
    std::uint32_t status = 0;
    DateTime osTime = DateTime::Invalid();  // compares later than any time
    DateTime serviceTime = DateTime::Invalid();
};

// The combined requests of a run.
struct Summary {
    string16_t all, gui, service, os;  // component names
    std::uint32_t status = 0;
    DateTime osMin = DateTime::Invalid();
    DateTime serviceMin = DateTime::Invalid();
};

std::uint32_t StatusOf(std::u16string_view actions) {
    const auto has = [&](std::u16string_view word) {
        return !std::ranges::search(actions, word, tuva::text::SameIgnoreAsciiCase).empty();
    };
    return (has(u"restart_gui") ? kGui : 0u) | (has(u"restart_service") ? kService : 0u) |
           (has(u"restart_service_silent") ? kSilent : 0u) | (has(u"restart_os") ? kOs : 0u);
}

// Limits the server's delay, so that the sum doesn't overflow.
DateTime AfterWholeSeconds(DateTime now, std::uint64_t delay) {
    constexpr std::uint64_t kCentury = std::chrono::seconds(std::chrono::years(100)).count();
    return DateTime(now.ticks() + std::min(delay / DateTime::kPerSecond, kCentury) * DateTime::kPerSecond);
}

RestartRequest RequestOf(const ::updater::ComponentUpdate& update) {
    RestartRequest request{update.componentName};
    const DateTime now = DateTime::Now();
    for (const ::updater::FileRecord& file : update.files) {
        if (file.marker == 0 || file.actions.empty()) continue;
        const DateTime time = AfterWholeSeconds(now, file.restartDelay);
        const std::uint32_t status = StatusOf(file.actions);
        request.status |= status;
        if (request.status & kService) request.serviceTime = std::min(request.serviceTime, time);
        if (status & kOs) request.osTime = std::min(request.osTime, time);
    }
    return request;
}

DateTime OrNow(DateTime time) {
    return time.IsValid() && time != DateTime() ? time : DateTime::Now();
}

class RebootAfterUpdate final
    : public Logic<RebootAfterUpdate, ManagedByHost, Requires<IRebootManager>, Serves<IRebootAfterUpdate>,
                   Follows<::updater::IUpdateProcessEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0x6DFBA59D};
    static constexpr char kName[] = "RebootAfterUpdate";

    using Logic::Logic;

    result_t IsRestartRequested(bool& requested) override {
        requested = restartRequested_;
        return tuva::sOk;
    }

    result_t OnUpdateStarted() override {
        std::scoped_lock lock(generalLock_);
        requests_.clear();
        return tuva::sOk;
    }

    result_t OnComponentsUpdating(const ::updater::ComponentUpdate& update) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "Component [" << update.componentName << "] updated";
            RestartRequest request = RequestOf(update);
            if (request.status != 0) restartRequested_ = true;
            Trace(request);
            std::scoped_lock lock(generalLock_);
            requests_.push_back(std::move(request));
        });
    }

    result_t OnUpdateFinished(bool) override {
        return Guarded([&] {
            const Summary summary = Summarize();
            if (summary.status == 0) return;
            TUVA_TRACE(tracer(), 700) << "Received reboot request from components: " << summary.all
                                      << " RebootStatus: " << tuva::trace::WriteHex64{summary.status};
            if (summary.status & kOs) RebootOs(summary);
            if (summary.status & kGui) RestartGui(summary);
            const bool osComesFirst = (summary.status & kOs) && summary.osMin <= summary.serviceMin;
            if ((summary.status & kService) && !osComesFirst) RestartService(summary);
        });
    }

private:
    void Trace(const RestartRequest& request) const {
        const auto& [name, status, osTime, serviceTime] = request;
        if (serviceTime.IsValid()) TUVA_TRACE(tracer(), 700) << "New reboot service time: " << serviceTime;
        if (osTime.IsValid()) TUVA_TRACE(tracer(), 700) << "New reboot os time: " << osTime;
        if (status & kOs)
            TUVA_TRACE(tracer(), 700) << "Set next reboot OS request time for '" << name << "': " << osTime;
        if (status & kService)
            TUVA_TRACE(tracer(), 700) << "Set next reboot service request time for '" << name
                                      << "': " << serviceTime << (status & kSilent ? ", silent" : "");
        if (status & kGui) TUVA_TRACE(tracer(), 700) << "Gui will be restarted";
    }

    Summary Summarize() {
        Summary summary;
        std::scoped_lock lock(generalLock_);
        for (const RestartRequest& request : requests_) {
            const auto addTo = [&](string16_t& names) {
                names.append(names.empty() ? u"" : u", ").append(request.componentName);
            };
            if (request.status == 0) continue;
            summary.status |= request.status;
            addTo(summary.all);
            if (request.status & kService) {
                TUVA_TRACE(tracer(), 700) << "RebootStatusService, time: " << request.serviceTime
                                          << ", silent: " << (request.status & kSilent ? "yes" : "no");
                addTo(summary.service);
                summary.serviceMin = std::min(summary.serviceMin, request.serviceTime);
            }
            if (request.status & kOs) {
                TUVA_TRACE(tracer(), 700) << "RebootStatusOs, time: " << request.osTime;
                addTo(summary.os);
                summary.osMin = std::min(summary.osMin, request.osTime);
            }
            if (request.status & kGui) addTo(summary.gui);
        }
        return summary;
    }

    void RebootOs(const Summary& summary) {
        const DateTime time = OrNow(summary.osMin);
        osComponents_ = summary.os;
        osTime_ = time;
        Get<IRebootManager>().SetOsRebootTime(time);
    }

    void RestartGui(const Summary& summary) {
        guiComponents_ = summary.gui;
        guiTime_ = DateTime::Now();
        Get<IRebootManager>().FireRebootManagerEvent(0);
    }

    void RestartService(const Summary& summary) {
        const DateTime time = OrNow(summary.serviceMin);
        serviceComponents_ = summary.service;
        serviceTime_ = time;
        if (summary.status & kSilent) return Get<IRebootManager>().SetServiceRestartTimeNoAsk(time);
        Get<IRebootManager>().SetServiceRestartTime(time);
    }

    std::vector<RestartRequest> requests_;  // of this run; guarded by `generalLock_`
    std::atomic<bool> restartRequested_ = false;

    // The last requests, stored only for troubleshooting.
    PersistentParam<string16_t> osComponents_{*this, "componentsWithRestartOsRequest"};
    PersistentParam<DateTime> osTime_{*this, "restartOsTime", DateTime::Invalid()};
    PersistentParam<string16_t> serviceComponents_{*this, "componentsWithRestartProductRequest"};
    PersistentParam<DateTime> serviceTime_{*this, "restartProductTime", DateTime::Invalid()};
    PersistentParam<string16_t> guiComponents_{*this, "componentsWithRestartGuiRequest"};
    PersistentParam<DateTime> guiTime_{*this, "restartGuiTime", DateTime::Invalid()};
};

}  // namespace

extern const LogicRegistryRecord kRebootAfterUpdate = LogicRegistryRecord::Of<RebootAfterUpdate>();

}  // namespace bl::updater
