/*
 * Passes its arguments to `ReadSetupFile`, which does the reading for `VpnSetup`.
 */
#include "host/vpn/vpn_setup.h"

#include "host/process/setup_file.h"

namespace host {

void ReadVpnSetup(tuva::IServiceLocator& locator, const tuva::string16_t& path, VpnSetup& setup) {
    ReadSetupFile(locator, path, setup);
}

}  // namespace host
