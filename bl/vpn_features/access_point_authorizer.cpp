#include "bl/vpn_features/access_point_authorizer.h"

#include "bl/core/logic.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/process.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using tuva::result_t;

bool IsBelow(tuva::string16_t file, tuva::string16_t folder) {
    using namespace tuva::filesystem;
    if (!IsAbsolute(folder)) return false;
    NormalizePath(file);
    NormalizePath(folder);
    EnsureTrailingSeparator(folder);  // "C:\Product2" isn't below "C:\Product"
    return EqualPaths(std::u16string_view(file).substr(0, folder.size()), folder);
}

class AccessPointAuthorizer final
    : public Logic<AccessPointAuthorizer, ManagedByHost, Publishes<vesp::IAccessPointAuthorizer>> {
public:
    static constexpr tuva::ClassId kClassId{0xF84A914C};
    static constexpr char kName[] = "AccessPointAuthorizer";
    using Logic::Logic;

    result_t Authorize(std::uint32_t accessPointId, std::uint32_t clientPid) override {
        TUVA_TRACE(tracer(), 700) << "Authorize: accessPointId = " << tuva::InterfaceId{accessPointId}
                                  << ", clientPid = " << clientPid;
        bool trusted = false;
        std::ignore = Guarded([&] { trusted = IsProductProgram(clientPid); });
        return trusted ? tuva::sOk : tuva::eAccessDenied;
    }

    result_t Reserved2() override { return tuva::sFalse; }
    result_t Reserved3() override { return tuva::sFalse; }

private:
    // Assumes that only administrators can put programs into the product's folder.
    bool IsProductProgram(std::uint32_t pid) const {
        tuva::string16_t image;
        tuva::Check(tuva::windows::GetProcessImagePath(pid, image));
        return IsBelow(image, tuva::GetEnvironmentString(context().environment.get(), u"ProductRoot"));
    }
};

}  // namespace

extern const LogicRegistryRecord kAccessPointAuthorizer = LogicRegistryRecord::Of<AccessPointAuthorizer>();

}  // namespace bl::vpn_features
