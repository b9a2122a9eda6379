// The report of the product's removal, ready for the uninstaller to deliver to the reputation network.
#pragma once

#include "bl/statistics/uninstall_event.h"
#include "tuva/host/zeph_request.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

class ZephUninstallPacketGenerator {
public:
    // Reads the product's type and version. Of the hotfix suffix only the first letter counts.
    ZephUninstallPacketGenerator(tuva::IServiceLocator& locator, std::u16string_view hotfixSuffix);

    // Base64 in one line. Throws when any part can't be made.
    tuva::string8_t Generate(const statistics::UninstallEvent& event, const tuva::Guid& id,
                             std::uint8_t bundleProductType) const;

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    tuva::ZephProductBlock product_;
};

}  // namespace bl::statistics
