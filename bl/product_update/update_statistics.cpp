/*
 * Queues statistics records until startup is complete and the host wants them, then sends them in
 * the order they were queued. Send wraps a report in a deferred call, and SendDeferred decides
 * whether the queue goes out now, keeps waiting, or also gets a schedule. Reports on the current
 * state and on a failed operation bypass the queue and go straight to the error info sender. For
 * these, persistent values remember what was sent, so that a restart doesn't repeat it. The mutex
 * covers the queue and the startup flag, and is never held while a record is sent.
 */
#include "update_statistics.h"

#include "bl/core/custom_build_info.h"
#include "bl/product/machine_id.h"
#include "bl/statistics/os_fields.h"
#include "bl/statistics/statistics_sender.h"
#include "switches.h"
#include "tuva/host/environment.h"
#include "tuva/host/serialization.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "upgrade_origin.h"

namespace bl::product_update {

using namespace tuva;
using enum ProductUpdateState;

namespace {

constexpr std::uint32_t kScenarioNotCompleted = 0xE001003D;  // an error code of the setup

// SendFailedOperation uses the first kind and SendState the second, also for the launch of a new
// version, which isn't a stall.
enum ErrorType : std::uint32_t { kFailedOperation = 1, kStandstill = 10 };

// The first three groups of the text are numbers, which are stored in reverse byte order.
Guid ReadCampaignId(std::u16string_view text) {
    // If the parsed bytes begin with 01 23 45 67 89 AB CD EF, the result begins with 67 45 23 01
    // AB 89 EF CD. The last eight bytes keep their order.
    Guid id = ParseGuidHexText(text);
    std::reverse(id.begin(), id.begin() + 4);
    std::reverse(id.begin() + 4, id.begin() + 6);
    std::reverse(id.begin() + 6, id.begin() + 8);
    return id;
}

}  // namespace

// --- Steps

void UpdateStatistics::Send(UpdateReport report) {
    if (content_.IsOemScenario()) {
        TUVA_TRACE(tracer_, 700) << "Skip sending stat for OEM";
        return;
    }
    if (report.errorCode == kScenarioNotCompleted) {
        TUVA_TRACE(tracer_, 700) << "Skip sending stat, because the tfu scenario was not completed";
        return;
    }
    // The event is built when the call runs, not here. Whatever Describe takes from the persistent
    // values is therefore as of the sending.
    Defer("full", [this, report = std::move(report)] { SendRecord(report); });
    SendDeferred();
}

// Only queues the record, so it may come before CompleteStartup, whose SendDeferred then tries to
// send it.
void UpdateStatistics::SendLaunchedOnNewVersion() {
    Defer("hang", [this] { std::ignore = SendState(Stat_LaunchedOnNewVersion, {}); });
}

void UpdateStatistics::Defer(std::string_view name, std::function<void()> send) {
    const std::scoped_lock lock(mutex_);
    deferred_.push_back({name, std::move(send)});
}

// Before CompleteStartup the records wait even with `force`, which skips just the question to the
// host.
void UpdateStatistics::SendDeferred(bool force) {
    if (content_.IsOemScenario()) {
        TUVA_TRACE(tracer_, 700) << "TrySendStat: skip for OEM";
        return;
    }
    TUVA_TRACE(tracer_, 700) << "Try send deferred stats";
    std::unique_lock lock(mutex_);
    if (deferred_.empty()) {
        TUVA_TRACE(tracer_, 700) << "Empty deferred stat";
        return;
    }
    // Copied so that the lock can be released before the calls to the host and the schedules. If
    // one of them led back to Defer on this thread, the mutex, which isn't recursive, would be
    // locked twice.
    const bool started = started_;
    lock.unlock();
    if (!started || !(force || IsWanted())) {
        // The records stay queued in either case. A schedule is created only after startup and
        // only if there is no upgrade to tell the user about; otherwise they wait for the next
        // call.
        const bool schedule = started && values_.shouldShowUpgradeSuccess == UpgradeSuccess::Nothing;
        TUVA_TRACE(tracer_, 700) << (schedule ? "Send stat deferred to schedule" : "Send stat deferred");
        if (schedule) schedules_.CreateDeferredStatistics();
        return;
    }
    lock.lock();
    // Takes the whole queue at once, so that two threads can't send the same record. If another
    // thread emptied it since the check above, the loop has nothing to do. Records that are taken
    // here don't return to the queue after a failure.
    const std::vector<Deferred> due = std::exchange(deferred_, {});
    lock.unlock();
    TUVA_TRACE(tracer_, 700) << "Sending deferred stat";
    for (const auto& [name, send] : due) {
        TUVA_TRACE(tracer_, 700) << "Sending stat: '" << name << "'";
        if (Failed(Guarded(tracer_, send))) TUVA_TRACE(tracer_, 700) << "Stat send failed: '" << name << "'";
    }
}

void UpdateStatistics::CompleteStartup() {
    {
        const std::scoped_lock lock(mutex_);
        // Must be set before SendDeferred, which would otherwise keep the records. The block ends
        // first, because SendDeferred locks the same mutex.
        started_ = true;
    }
    SendDeferred();
    SendFailedOperation();
}

bool UpdateStatistics::IsWanted() const {
    InterfacePtr<IStatisticsStreamChecker> checker = TryGet<IStatisticsStreamChecker>(locator_);
    // A missing checker means no, and the records stay queued, whereas a checker that fails means
    // yes.
    if (!checker) return false;
    if (const auto newer = checker.As<IStatisticsStreamChecker2>()) checker = newer;
    // Send the records if the checker fails.
    return checker->NeedToSend(statistics::DefaultStreamId(ProductUpdateEvent::kSerId)) != sFalse;
}

void UpdateStatistics::SendRecord(const UpdateReport& report) const {
    const ProductUpdateEvent event = Describe(report);
    TraceRecord(event);
    // A failure ends here with a trace. It doesn't reach SendDeferred, so the record isn't tried
    // again.
    if (Failed(statistics::StatisticsSender(locator_).Send(event)))
        TUVA_TRACE(tracer_, 700) << "No need to send full update stat";
}

// Details that can't be determined keep their defaults, such as an empty machine ID or application
// ID 0, and the event is still sent.
ProductUpdateEvent UpdateStatistics::Describe(const UpdateReport& report) const {
    ProductUpdateEvent event{.eventType = static_cast<std::uint32_t>(report.step),
                             .errorCategory = report.errorCategory,
                             .newProductFullVersion = text::Utf16ToUtf8(values_.newVersion.Get()),
                             .applicationIdTo = report.applicationIdTo,
                             .errorCode = report.errorCode};
    string16_t machineId;
    if (Succeeded(Get<product_platform::IMachineId>(locator_)->GetMachineId(machineId)))
        event.machineId = text::Utf16ToUtf8(machineId);
    statistics::DescribeOs(locator_, tracer_, event);

    const auto environment = TryGet<IEnvironment>(locator_);
    event.zivaId = GetEnvironmentValue(environment.get(), u"%ZivaId%");
    event.pcType = static_cast<std::uint32_t>(GetPcType(locator_));
    const Localization localization = GetLocalization(locator_, tracer_);
    event.localization = localization.language;
    event.localizationCustomization = localization.customization;

    const result_t found = Get<ICustomBuildInfoProvider>(locator_)->GetApplicationId(event.applicationId);
    if (Failed(found)) event.applicationId = 0;
    TUVA_TRACE(tracer_, 700) << "App id: " << event.applicationId << ", result: " << found;

    const string16_t campaign = report.campaignId.empty() ? values_.contentId.Get() : report.campaignId;
    // Without a campaign the GUID stays zero, and no empty text gets to the parser.
    if (!campaign.empty()) event.TFUCampaignID = ReadCampaignId(campaign);
    return event;
}

// Only for the trace: a failure here doesn't keep SendRecord from sending the event. The storage
// writes its text to `xml` on Flush, so the trace has to come after it.
void UpdateStatistics::TraceRecord(const ProductUpdateEvent& event) const {
    InterfacePtr<IXmlStorageFactory> documents;
    InterfacePtr<IStructureXmlSerializer> serializer;
    InterfacePtr<IStorage> document;
    string16_t xml;
    if (Failed(TUVA_TRY(tracer_, GetInterfaceNoThrow(locator_, documents))) ||
        Failed(TUVA_TRY(tracer_, GetInterfaceNoThrow(locator_, serializer))) ||
        Failed(TUVA_TRY(tracer_, documents->CreateXmlStorageFromString(xml, false, document))) ||
        Failed(TUVA_TRY(
            tracer_, serializer->Serialize({&event, &DescriptorOf<ProductUpdateEvent>()}, document.get()))) ||
        Failed(TUVA_TRY(tracer_, document->Flush())))
        return;
    TUVA_TRACE(tracer_, 700) << "ProductUpdate" << xml;
}

// --- Stalled updates

void UpdateStatistics::SendCurrentState() {
    if (content_.IsOemScenario()) {
        TUVA_TRACE(tracer_, 700) << "SendCurrentStateHangStat: Skip sending stat for OEM";
        return;
    }
    // Comes before the checks below, so that detection goes on even if this state isn't reported.
    schedules_.CreateHangDetection();
    ProductUpdateState state = values_.state;
    // The finished first stage is reported as one of two states, depending on what the update
    // still waits for: the removal of the old version or a reboot.
    if (state == Stage1Finished)
        state = values_.isTfuWithoutReboot ? Stat_SuccessIntallWaitUninstall : Stat_SuccessInstallWaitReboot;
    if (state == Disabled) {
        TUVA_TRACE(tracer_, 800) << "Skip send hang stat for 'Disabled' state";
        return;
    }
    // Nearly all installations are in this state most of the time.
    constexpr std::uint32_t kOneMachineIn = 1000;
    // Reports one in 1000 hash values: 42000 is sent, 42001 is not. The hash stands for the
    // computer, so the choice doesn't vary from call to call as a random number would.
    if (state == WaitForNewVersion && GetPcIdHash(locator_) % kOneMachineIn != 0) {
        TUVA_TRACE(tracer_, 800) << "Skip send hang stat for 'WaitForNewVersion' state because of PCID";
        return;
    }
    const bool isFinal = state == Stage1Failed || state == Stat_SuccessInstallWaitReboot ||
                         state == Stat_SuccessIntallWaitUninstall;
    const auto number = static_cast<std::int32_t>(state);
    // Compares with the last state that was sent, not with all earlier ones. If Stage1Failed is
    // followed by a report of another state, a second Stage1Failed is sent again.
    if (isFinal && values_.lastHangStatState == number) {
        TUVA_TRACE(tracer_, 700)
            << "SendHangStat (current): skip sending final SM state because already sent, state: "
            << ProductUpdateStateName(state);
        return;
    }
    const result_t sent = SendState(state, blocking_.FirstName());
    blocking_.Trace();
    // Stored only after a success, so a final state that couldn't be sent is tried again at the
    // next call.
    if (Succeeded(sent)) values_.lastHangStatState = number;
}

// The number of the state goes out as the error detail, and the blocking reason, which may be
// empty, as the text.
result_t UpdateStatistics::SendState(ProductUpdateState state, std::string_view blockedBy) const {
    const result_t sent = errors_.SendErrorInfo({.error_type = kStandstill,
                                                 .error_detail = static_cast<std::uint32_t>(state),
                                                 .error_info = text::Cast<string16_t>(blockedBy)});
    TUVA_TRACE(tracer_, Failed(sent) ? 500 : 700)
        << "SendHangStat, state: " << ProductUpdateStateName(state) << ", block reason: '" << blockedBy
        << "', send rc: " << sent;
    return sent;
}

// A nonempty name marks a failure that is still to be reported. The number and the code have no
// meaning without it.
void UpdateStatistics::SendFailedOperation() {
    const string16_t name = values_.tfuFailedOpName;
    if (name.empty() || content_.IsOemScenario()) return;
    const std::int32_t number = values_.tfuFailedSubOpNum, code = values_.tfuFailedSubOpErrCode;
    TUVA_TRACE(tracer_, 700) << "SendTfuFailedOperationStat, operation: " << name << ", op number: '"
                             << number << "', err code: " << Result(static_cast<std::uint32_t>(code));
    std::ignore = errors_.SendErrorInfo({.error_type = kFailedOperation,
                                         .error_system = static_cast<std::uint32_t>(number),
                                         .error_detail = static_cast<std::uint32_t>(code),
                                         .error_info = name});
    // Cleared whatever the result was, so each failure gets a single attempt. The number and the
    // code can stay, since the name alone is checked.
    values_.tfuFailedOpName = {};
}

}  // namespace bl::product_update
