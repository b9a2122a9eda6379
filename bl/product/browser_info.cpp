#include "bl/product/browser_info.h"

#include "tuva/paths.h"

namespace product_platform {

tuva::result_t GetBrowserInfo(std::u16string_view folder, BrowserInfo& browser) {
    const tuva::string16_t program = tuva::filesystem::JoinPath(folder, u"msedgewebview2.exe");
    tuva::Version version;
    const tuva::result_t result = tuva::GetFileVersion(program, version);
    if (Succeeded(result)) browser = {.Type = "Edge", .Version = version, .Compatibility = 0};
    return result;
}

}  // namespace product_platform
