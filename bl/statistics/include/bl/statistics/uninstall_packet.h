// Creates the report of the product's removal, which the uninstaller sends to the reputation network.
#pragma once

#include "bl/statistics/uninstall_event.h"
#include "tuva/host/zeph_request.h"
#include "tuva/service_locator.h"

namespace bl::statistics {

class ZephUninstallPacketGenerator {
public:
    // Reads the product's type and version. Only the first letter of the hotfix suffix is used.
    ZephUninstallPacketGenerator(tuva::IServiceLocator& locator, std::u16string_view hotfixSuffix);

    // Returns Base64 in one line. Throws on failure.
    tuva::string8_t Generate(const statistics::UninstallEvent& event, const tuva::Guid& id,
                             std::uint8_t bundleProductType) const;

private:
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    tuva::ZephProductBlock product_;
};

}  // namespace bl::statistics
