// Loads the tunnel's library when a connection is requested, and never releases it, so that it isn't unloaded
// between connections.
#include "bl/core/logic.h"
#include "bl/vpn/vpn_connection.h"
#include "tuva/paths.h"
#include "tuva/windows/library.h"
#include "tuva/windows/system.h"
#include "winapi/base.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

constexpr std::u16string_view kLibrary = u"vpn_tunnel_protocol_1.dll";
constexpr std::uint32_t kWindows10 = 0x0A00;

class WireguardGoModuleLoader final : public Logic<WireguardGoModuleLoader, Follows<IVpnConnectionEvents>> {
public:
    static constexpr tuva::ClassId kClassId{0xDAF9FB8E};
    static constexpr char kName[] = "WireguardGoModuleLoader";

    using Logic::Logic;

    result_t OnConnectionInitiated(const ConnectionSettings&) override {
        std::ignore = Guarded([&] { PinLibrary(); });
        return tuva::sOk;
    }

private:
    void PinLibrary() {
        if (tuva::system::GetOsVersionCode() < kWindows10) {
            TUVA_TRACE(tracer(), 800) << "Skip " << kLibrary << " pinning";
            return;
        }
        tuva::string16_t self;
        tuva::Check(tuva::windows::GetOwnFileName(self));
        const tuva::string16_t path =
            tuva::filesystem::JoinPath(tuva::filesystem::GetParentPath(self), kLibrary);

        if (winapi::GetModuleHandleW(path.c_str()) != winapi::HMODULE{}) return;
        if (winapi::LoadLibraryW(path.c_str()) == winapi::HMODULE{}) {
            const winapi::DWORD error = winapi::GetLastError();
            TUVA_TRACE(tracer(), 300) << kLibrary << " not loaded, error: " << error;
            return;
        }
        TUVA_TRACE(tracer(), 700) << kLibrary << " loaded";
    }
};

}  // namespace

extern const LogicRegistryRecord kWireguardGoModuleLoader =
    LogicRegistryRecord::Of<WireguardGoModuleLoader>();

}  // namespace bl::vpn
