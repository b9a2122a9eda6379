#include "bl/module/install_announcer.h"

#include "bl/core/logic.h"

namespace bl::module {
namespace {

using namespace product_platform;

class InstallAnnouncer final
    : public Logic<InstallAnnouncer, Publishes<IInstallAnnouncer>, Fires<IPostInstallEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x5E47B1C9};
    static constexpr char kName[] = "InstallAnnouncer";
    using Logic::Logic;

    tuva::result_t AnnounceInstallation(InstallReason reason) override {
        return Guarded([&] { Fire(&IPostInstallEvent::OnPostInstall, reason); });
    }
};

}  // namespace

extern const LogicRegistryRecord kInstallAnnouncer = LogicRegistryRecord::Of<InstallAnnouncer>();

}  // namespace bl::module
