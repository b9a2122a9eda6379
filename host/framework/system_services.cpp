#include "host/framework/system_services.h"

#include "tuva/windows/system.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/services.h"
#include "winapi/system.h"

namespace host {
namespace {

using tuva::result_t;

// Returns whether a value has changed since the last start, and stores it for the next.
bool Changed(tuva::IStorage& storage, std::string_view name, std::uint32_t now) {
    std::uint32_t before = now;
    auto stored = tuva::variant_t::Ref(before);
    std::ignore = storage.GetValue(name, stored);
    std::ignore = storage.SetValue(name, now);
    return before != now;
}

}  // namespace

SystemInfoProvider::SystemInfoProvider(tuva::IStorage& storage) {
    tuva::system::OsVersion version;
    if (Failed(tuva::system::GetOsVersion(version))) return;  // the next start compares the versions
    versionChanged_ = Changed(storage, "OsVersion", (version.major << 16) | version.minor);
    buildChanged_ = Changed(storage, "OsBuild", version.build);
    std::ignore = storage.Flush();
}

result_t SystemInfoProvider::GetDiagnosticMode(std::uint32_t& mode) {
    mode = diagnosticMode_;
    return tuva::sOk;
}

result_t SystemInfoProvider::GetActiveSessions(tuva::vector_t<tuva::ActiveSessionInfo>& sessions) {
    sessions.clear();
    for (const auto& [id, session] : winapi::Machine::Current().accounts().Sessions())
        sessions.push_back({id, true, tuva::DateTime(session.logonTime)});
    return tuva::sOk;
}

result_t SystemInfoProvider::IsOsVerChanged(bool& changed) {
    changed = versionChanged_;
    return tuva::sOk;
}

result_t SystemInfoProvider::IsOsBuildChanged(bool& changed) {
    changed = buildChanged_;
    return tuva::sOk;
}

result_t SystemInfoProvider::GetOsBitness(std::uint32_t& bitness, bool& is64) {
    winapi::SYSTEM_INFO info;
    winapi::GetNativeSystemInfo(&info);
    is64 = info.wProcessorArchitecture != winapi::PROCESSOR_ARCHITECTURE_INTEL;
    bitness = is64 ? 64 : 32;
    return tuva::sOk;
}

result_t SystemInfoProvider::GetOsEdition(std::uint32_t& edition, std::uint32_t& editionEx) {
    tuva::system::OsVersion version;
    if (const result_t result = tuva::system::GetOsVersion(version); tuva::Failed(result)) return result;
    winapi::DWORD product = 0;
    if (!winapi::GetProductInfo(version.major, version.minor, version.servicePack, 0, &product))
        return tuva::windows::ResultCodeFromLastError();
    edition = product;
    editionEx = 0;
    return tuva::sOk;
}

result_t SystemInfoProvider::GetAdditionalSystemId(tuva::string16_t& id) {
    std::scoped_lock lock(mutex_);
    if (!additionalSystemId_) return tuva::eNotFound;
    id = *additionalSystemId_;
    return tuva::sOk;
}

void SystemInfoProvider::SetAdditionalSystemId(std::u16string_view id) {
    std::scoped_lock lock(mutex_);
    additionalSystemId_ = id;
}

ServiceControl::ServiceControl(std::u16string_view service, std::function<void()> onStopRequest)
    : service_(service), onStopRequest_(std::move(onStopRequest)) {
    Update();
}

void ServiceControl::Update() const {
    winapi::Machine::Current().services().Add(
        {.name = service_,
         .state = stopping_ ? winapi::SERVICE_STOP_PENDING : winapi::SERVICE_RUNNING,
         .startType = winapi::SERVICE_AUTO_START});
}

result_t ServiceControl::SetAutoStartMode(bool automatic) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        winapi::Machine::Current().services().SetStartType(
            service_, automatic ? winapi::SERVICE_AUTO_START : winapi::SERVICE_DEMAND_START);
    });
}

result_t ServiceControl::GetRunMode(std::uint32_t& mode) {
    mode = runMode_;
    return tuva::sOk;
}

result_t ServiceControl::ReportStopPending() {
    stopping_ = true;
    Update();
    return tuva::sOk;
}

result_t ServiceControl::RestartService() {
    AfterStop nothing = AfterStop::Nothing;
    afterStop_.compare_exchange_strong(nothing, AfterStop::Restart);  // a reboot includes a restart
    return StopService();
}

result_t ServiceControl::RebootOs() {
    afterStop_ = AfterStop::Reboot;
    return StopService();
}

result_t ServiceControl::StopService() {
    stopRequested_ = true;
    stopRequested_.notify_all();
    if (onStopRequest_) onStopRequest_();
    return tuva::sOk;
}

}  // namespace host
