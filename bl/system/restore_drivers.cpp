// Checks the network drivers after the installation, and after every upgrade of Windows. If one is broken,
// stores a version that no Windows has, and restarts the service. Repairing the driver is up to the host.
#include "bl/system/restore_drivers.h"

#include <optional>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/product_info.h"
#include "tuva/host/restart_control.h"
#include "tuva/host/system_info.h"
#include "tuva/windows/com.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/services.h"
#include "winapi/base.h"

namespace bl::system {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::windows::ServiceHandle;

// Stored as the installation's version of Windows. No Windows has this version.
constexpr winapi::BYTE kOtherSystem[] = {0, 0, 0, 0, 0, 0, 1, 0};

tuva::trace::WriteHex32 Traced(winapi::HRESULT result) {
    return {static_cast<std::uint32_t>(result)};
}

// The thread must have initialized COM. If the configuration isn't available, `Has` returns false.
class NetworkConfiguration {
public:
    explicit NetworkConfiguration(tuva::ITracer* tracer) : tracer_(tracer) {
        using namespace winapi;
        void* made = nullptr;
        if (CoCreateInstance(CLSID_CNetCfg, nullptr, CLSCTX_INPROC_SERVER, INetCfg::kIid, &made) < 0) {
            TUVA_TRACE(tracer_, 300) << "Failed to create network configuration object";
            return;
        }
        configuration_.reset(static_cast<INetCfg*>(made));
        if (const HRESULT result = configuration_->Initialize(nullptr); result < 0) {
            TUVA_TRACE(tracer_, 300) << "Failed to initialize network configuration, hr " << Traced(result);
            configuration_.reset();
        }
    }
    ~NetworkConfiguration() {
        if (!configuration_) return;
        if (const winapi::HRESULT result = configuration_->Uninitialize(); result < 0) {
            TUVA_TRACE(tracer_, 300) << "Failed to uninitialize network configuration, hr " << Traced(result);
        }
    }

    bool Has(std::u16string_view component) const {
        return configuration_ && tuva::windows::FindNetworkComponent(configuration_.get(), component);
    }

private:
    tuva::ITracer* const tracer_;
    tuva::windows::ComPtr<winapi::INetCfg> configuration_;
};

// Opens only what the entries need, and only once.
class DriverCheck {
public:
    explicit DriverCheck(tuva::ITracer* tracer) : tracer_(tracer) {}

    bool Works(const DriverEntry& driver) {
        const bool starts = driver.serviceName.empty() || CanStart(driver.serviceName);
        const bool installed = driver.componentId.empty() || IsInstalled(driver.componentId);
        return starts && installed;
    }

private:
    bool CanStart(std::u16string_view service) {
        if (!manager_) manager_ = OpenServiceManager();
        if (tuva::windows::StartServiceIfStopped(manager_.get(), service)) return true;
        TUVA_TRACE(tracer_, 300) << "Failed to start service " << service;
        return false;
    }

    bool IsInstalled(std::u16string_view component) {
        if (!network_) network_.emplace(tracer_);
        if (network_->Has(component)) return true;
        TUVA_TRACE(tracer_, 300) << "Failed to find network component " << component;
        return false;
    }

    static ServiceHandle OpenServiceManager() {
        ServiceHandle manager(winapi::OpenSCManagerW(nullptr, nullptr, winapi::SC_MANAGER_ALL_ACCESS));
        if (manager) return manager;
        const winapi::DWORD error = winapi::GetLastError();
        throw tuva::ResultCodeException(tuva::windows::ResultCodeFromSystemError(error))
            << "Open service manager failed, err: " << error;
    }

    tuva::ITracer* const tracer_;
    const tuva::windows::ComInitializeGuard com_;
    ServiceHandle manager_{{}};
    std::optional<NetworkConfiguration> network_;
};

class RestoreDriversLogic final
    : public Logic<RestoreDriversLogic, Uses<tuva::ISystemInfoProvider, tuva::IRestartControl>,
                   Serves<IRestoreDrivers>, CreatedBy<IProductReadyEvent, IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId = kRestoreDriversClass;
    static constexpr char kName[] = "RestoreDriversLogic";
    static constexpr std::uint32_t kMinimumOsVersion = 0x0A00;
    using Logic::Logic;

    result_t SetDrivers(tuva::vector_t<DriverEntry>& drivers) override {
        const std::scoped_lock lock(generalLock_);
        drivers_.swap(drivers);
        return tuva::sOk;
    }

    result_t OnProductReady() override {
        return Guarded([&] {
            if (Drivers().empty()) {
                TUVA_TRACE(tracer(), 700) << "No drivers to restore configured for the product.";
                return tuva::eNotInitialized;
            }
            auditMode_ = false;
            if (auditModeAtStart_) CheckDrivers();
            return tuva::sOk;
        });
    }

    result_t OnStartup(bool firstStartInSession) override {
        return Guarded([&] {
            if (!auditModeAtStart_ && firstStartInSession && HasOsChanged()) CheckDrivers();
        });
    }

private:
    tuva::vector_t<DriverEntry> Drivers() {
        const std::scoped_lock lock(generalLock_);
        return drivers_;
    }

    bool HasOsChanged() {
        auto* const systemInfo = &Get<tuva::ISystemInfoProvider>();
        bool isChanged = false;
        if (Failed(TUVA_TRY(tracer(), systemInfo->IsOsVerChanged(isChanged)))) return false;
        if (isChanged) return true;
        return Succeeded(TUVA_TRY(tracer(), systemInfo->IsOsBuildChanged(isChanged))) && isChanged;
    }

    void CheckDrivers() {
        TUVA_TRACE(tracer(), 700) << "Restoring drivers";
        DriverCheck check(tracer());
        bool allWork = true;
        for (const DriverEntry& driver : Drivers()) allWork &= check.Works(driver);
        if (!allWork) Repair();
    }

    void Repair() {
        using namespace winapi;
        TUVA_TRACE(tracer(), 700) << "Driver repair is needed";
        tuva::windows::RegKey data;
        tuva::Check(data.Open(HKEY_LOCAL_MACHINE, product_info::GetProductInfo().GetProductDataKeyPath(),
                              KEY_READ | KEY_WRITE));
        tuva::Check(tuva::windows::ResultCodeFromSystemError(
            RegSetValueExW(data.get(), u"InsOsVer", 0, REG_BINARY, kOtherSystem, sizeof(kOtherSystem))));
        TUVA_TRACE(tracer(), 700) << "Restarting service";
        tuva::Check(Get<tuva::IRestartControl>().RestartService());
    }

    tuva::vector_t<DriverEntry> drivers_;                              // guarded by `generalLock_`
    PersistentParam<bool> auditMode_{*this, {"", "auditMode"}, true};  // true until the first check
    const bool auditModeAtStart_ = auditMode_;
};

}  // namespace

extern const LogicRegistryRecord kRestoreDriversLogic = LogicRegistryRecord::Of<RestoreDriversLogic>();

}  // namespace bl::system
