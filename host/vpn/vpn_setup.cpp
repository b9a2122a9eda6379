#include "host/vpn/vpn_setup.h"

#include "host/framework/files.h"
#include "tuva/host/json.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

void ReadVpnSetup(IServiceLocator& locator, const string16_t& path, VpnSetup& setup) {
    string8_t json;
    result_t result = LoadFile(path, json);
    if (IsMissing(result)) return;
    if (Succeeded(result)) result = Guarded(nullptr, [&] { DeserializeJson(locator, json, setup); });
    if (Failed(result))
        throw std::runtime_error(std::string(text::Utf16ToUtf8(path)) +
                                 " can't be read: " + std::string(GetResultCodeText(result)));
}

}  // namespace host
