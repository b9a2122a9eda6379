#include "session_traces.h"

#include "bl/core/product_info.h"
#include "tuva/host/service_settings.h"
#include "tuva/host/trace_control.h"
#include "tuva/host/trace_events.h"
#include "tuva/host/traffic_dumper.h"
#include "tuva/paths.h"
#include "tuva/string_matcher.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/remove.h"

namespace bl::support {
namespace {

using product_platform::GetCurrentProductId;
using product_platform::ProductId;
using support_tools::SessionConfig;
using tuva::result_t;
using tuva::string16_t;
namespace tuva_fs = tuva::filesystem;

constexpr std::uint64_t kNeededSpace = 0x80000000;
constexpr std::uint64_t kTimeTolerance = tuva::DateTime::kPerSecond / 2;
constexpr std::uint32_t kUserInitiator = 1;
constexpr std::uint32_t kUsualMessages = 0, kProtectedMessages = 1;
constexpr const char16_t* kMasks[] = {u"*.log", u"*.etl",        u"*.dmp",    u"*.stat",
                                      u"*.asf", u"zorl_report*", u"sys-info*"};

// Returns `std::nullopt` if the attributes can't be read.
std::optional<bool> IsLink(std::u16string_view path) {
    std::uint32_t attributes = 0;
    if (Failed(tuva_fs::GetFileAttributes(path, attributes))) return std::nullopt;
    return (attributes & winapi::FILE_ATTRIBUTE_REPARSE_POINT) != 0;
}

}  // namespace

bool SessionTraces::HasEnoughFreeSpace() const {
    const string16_t path = tuva_fs::GetFullPath(tuva::GetEnvironmentString(environment_, u"%TraceRoot%"));
    tuva_fs::DiskSpace space;
    return Succeeded(TraceFailure(tracer_, tuva_fs::GetAvailableSpace(path, space),
                                  "tuva_fs::GetAvailableSpace(path, stub, freeSpace)")) &&
           space.available >= kNeededSpace;
}

// --- Enabling and disabling traces --------------------------------------------------------------------

result_t SessionTraces::EnableTraces(const SessionConfig& config) const {
    const ProductId productType = GetCurrentProductId();
    const result_t result = TUVA_TRY(tracer_, EnableProductTraces(config.lowLevelTracesEnabled, productType));
    if (Failed(result) || productType == ProductId::Vesp) return result;
    if (config.errorScenario == SessionConfig::kNetworkScenario)
        return TraceFailure(tracer_, SetTrafficDumperEnabled(true), "EnableNetworkTraces()");
    if (config.errorScenario == SessionConfig::kProtectedMessagesScenario)
        return TraceFailure(tracer_, SetTracingFilterMask(kProtectedMessages),
                            "EnableProtectedMessageTraces()");
    return result;
}

result_t SessionTraces::EnableProductTraces(bool lowLevel, ProductId productType) const {
    const auto traceControl = tuva::Get<tuva::ITraceControl>(locator_);
    const std::uint32_t traceLevel = lowLevel ? 800 : 700;
    const result_t result = TUVA_TRY(
        tracer_, traceControl->EnableChannel(product_platform::traces::channel_id::FileChannel, traceLevel));
    if (Failed(result) || productType == ProductId::Vesp) return result;
    return TUVA_TRY(tracer_, traceControl->EnableChannel(
                                 product_platform::traces::channel_id::DriversFileChannel, traceLevel));
}

result_t SessionTraces::SetTrafficDumperEnabled(bool enabled) const {
    tuva::InterfacePtr<tuva::IServiceManager> services;
    result_t result = TraceFailure(tracer_, tuva::GetInterfaceNoThrow(locator_, services),
                                   "tuva::GetInterface(GetServiceLocator(), serviceManager.Ref())");
    if (Failed(result)) return result;
    tuva::any_struct_t before(tuva::TrafficDumperSettings{});
    std::uint32_t revision = 0;
    result = TraceFailure(tracer_, services->GetServiceSettings2(tuva::kTrafficDumper, before, revision),
                          "serviceManager->GetServiceSettings2(serviceKey, &settingsTmp, revision)");
    if (Failed(result)) return result;
    const tuva::any_struct_t settings(tuva::TrafficDumperSettings{enabled});
    result = TraceFailure(
        tracer_, services->TryUpdateServiceSettings(tuva::kTrafficDumper, kUserInitiator, settings, revision),
        "serviceManager->TryUpdateServiceSettings(serviceKey, "
        "app_core::facade::service_request_initiator::User, &trafficDumperSettings, revision)");
    return Failed(result) ? result : tuva::sOk;
}

result_t SessionTraces::SetTracingFilterMask(std::uint32_t mask) const {
    using namespace winapi;
    const string16_t path = product_info::GetProductInfo().GetProductEnvironmentRegistryPath();
    tuva::windows::RegKey key;
    const result_t opened = TUVA_TRY(tracer_, key.Open(HKEY_LOCAL_MACHINE, path, KEY_READ | KEY_WRITE));
    if (Failed(opened)) return opened;
    return TUVA_TRY(tracer_, tuva::windows::ResultCodeFromSystemError(RegSetValueExW(
                                 key.get(), u"TracingFilterMask", 0, REG_DWORD, &mask, sizeof(mask))));
}

bool SessionTraces::KeepsTraces() const {
    return tuva::GetEnvironmentString(environment_, u"%SupportToolsDisableClearingTraces%") == u"1";
}

void SessionTraces::DisableTraces() const {
    if (KeepsTraces()) {
        TUVA_TRACE(tracer_, 700) << "Skipping disable traces";
        return;
    }
    const result_t result = tuva::Guarded(tracer_, [&] {
        const auto traceControl = tuva::Get<tuva::ITraceControl>(locator_);
        const auto disable = [&](std::uint32_t channel) {
            if (Succeeded(traceControl->DisableChannel(channel))) return;
            TUVA_TRACE(tracer_, 300) << "Failed to disable trace channel " << channel;
        };
        for (const std::uint32_t channel : {1, 2, 4}) disable(channel);
        if (GetCurrentProductId() == ProductId::Vesp) return;
        disable(product_platform::traces::channel_id::DriversFileChannel);
        // Even if disabling the dumper fails, stop tracing protected messages.
        const result_t dumper = SetTrafficDumperEnabled(false), filter = SetTracingFilterMask(kUsualMessages);
        tuva::Check(dumper);
        tuva::Check(filter);
    });
    if (Failed(result)) {
        TUVA_TRACE(tracer_, 300) << "Failed to disable traces, error - " << result;
    }
}

// --- Removing traces ----------------------------------------------------------------------------------

bool SessionTraces::MayClear() const {
    if (!KeepsTraces()) return true;
    TUVA_TRACE(tracer_, 700) << "Clearing traces was disabled by environment variable";
    return false;
}

bool SessionTraces::MayClearNetworkTraces() const {
    return MayClear() && GetCurrentProductId() != ProductId::Vesp;
}

// Uses the time of a link itself, because opening the link would follow it.
bool SessionTraces::IsFileCreatedAfter(std::u16string_view path, tuva::DateTime threshold) const {
    using namespace winapi;
    WIN32_FILE_ATTRIBUTE_DATA data{};
    if (!GetFileAttributesExW(string16_t(path).c_str(), 0, &data)) {
        const result_t result = tuva::windows::ResultCodeFromLastError();
        TUVA_TRACE(tracer_, 500) << "Failed to get file time for path " << path << ", error " << result
                                 << ". Returning false";
        return false;
    }
    const DWORD kind = data.dwFileAttributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT);
    return kind != FILE_ATTRIBUTE_DIRECTORY && tuva::DateTime(Ticks(data.ftCreationTime)) > threshold;
}

// Returns 1 if the folder is a link.
result_t SessionTraces::ClearFolder(const string16_t& folder, const Filter& filter) const {
    if (folder.empty()) return tuva::ePathNotFound;  // an empty path means the current folder
    if (IsLink(folder) == true) return tuva::sFalse;
    return tuva_fs::RemoveDirectoryContent(tracer_, folder, filter);
}

result_t SessionTraces::ClearTrafficFolder(const Filter& filter) const {
    string16_t folder = tuva::GetEnvironmentString(environment_, u"%Data%");
    if (!folder.empty()) tuva_fs::PathAppend(folder, u"Traffic");
    TUVA_TRACE(tracer_, 700) << "Clearing traffic traces in folder " << folder;
    const result_t result = ClearFolder(folder, filter);
    if (Failed(result)) {
        TUVA_TRACE(tracer_, 300) << "Clearing network traces has failed, error - " << result;
    }
    return result;
}

void SessionTraces::ClearTraces(tuva::DateTime since) const {
    std::ignore = tuva::Guarded(tracer_, [&] {
        if (!MayClear()) return;
        // If `since` is 0, this wraps around, and no file is newer.
        const tuva::DateTime threshold(since.ticks() - kTimeTolerance);
        const auto isNew = [&](std::u16string_view path) { return IsFileCreatedAfter(path, threshold); };
        tuva::StringMatcher masks;
        for (const char16_t* const mask : kMasks) masks.AddMask(mask, 0);

        const string16_t folder = tuva::GetEnvironmentString(environment_, u"%TraceRoot%");
        TUVA_TRACE(tracer_, 700) << "Clearing traces in folder " << folder << " starting from " << since;
        const result_t result = ClearFolder(folder, [&](std::u16string_view path) {
            return isNew(path) && !masks.Match(tuva_fs::GetFileName(path)).empty();
        });
        if (result != tuva::sOk) {
            TUVA_TRACE(tracer_, 300)
                << "Clearing product traces, activation traces, dumps or screen records has failed, error - "
                << result;
        }
        if (MayClearNetworkTraces()) std::ignore = ClearTrafficFolder(isNew);
    });
}

result_t SessionTraces::ClearNetworkTraces() const {
    return ClearTrafficFolder([](std::u16string_view path) { return IsLink(path) == false; });
}

}  // namespace bl::support
