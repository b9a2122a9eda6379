// Data for the device's hardware ID.
#include "host/process/host.h"
#include "host/process/require.h"
#include "services.h"
#include "tuva/host/device_identity.h"
#include "tuva/letter_case.h"
#include "tuva/windows/principals.h"
#include "winapi/machine.h"
#include "winapi/machine/disks.h"

namespace host::portal {
namespace {

using tuva::result_t;

class Device final : public tuva::Implements<ISystemInformation, ITestModeSettings> {
public:
    result_t GetOsId(tuva::string8_t& id) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] { id = tuva::security::GetMachineDomainSid(); });
    }

    result_t GetDiskId(std::u16string_view drive, tuva::string8_t& id) override {
        if (drive.size() != 2 || drive[1] != u':') return tuva::eInvalidArgument;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            const winapi::Disks& disks = winapi::Machine::Current().disks();
            const auto disk = disks.DiskOf(tuva::text::ToUpperAscii(drive[0]));
            const auto serial = disk ? disks.Serial(*disk) : std::nullopt;
            if (!serial) return tuva::eNotFound;
            id = *serial;
            return tuva::sOk;
        });
    }

    result_t AreTestValuesAllowed() override { return testValuesAllowed ? tuva::sOk : tuva::sFalse; }

    std::atomic<bool> testValuesAllowed = false;
};

}  // namespace

void ServeDevice(Host& host) {
    host.Serve<Device>();
}

void AllowTestValues(Host& host, std::string_view option) {
    Require(option == "yes" || option == "no", "expected yes or no");
    host.Get<Device>().testValuesAllowed = option == "yes";
}

}  // namespace host::portal
