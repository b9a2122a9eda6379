#include "settings_control.h"

#include "bl/migration/product_settings_upgrader.h"
#include "host/framework/files.h"
#include "settings_file.h"
#include "tuva/windows/token.h"

namespace host::migration {

using namespace tuva;
using ost_tuva::OstrelErrorToTuvaResult;

namespace {
constexpr char16_t kSettingsVersion[] = u"21.26";
}

result_t SettingsControl::Import(std::u16string_view path, std::uint32_t importFlags) {
    return Guarded(host_.tracer.get(), [&] {
        using namespace bl::upgrade;
        const result_t imported =
            Get<IProductSettingsUpgrader>(*host_.locator)->Upgrade(path, SettingsImport, importFlags);
        if (Failed(imported)) return imported;
        const windows::RevertToSelfScope asService;
        Check(host_.services->FlushSettings());
        return OstrelErrorToTuvaResult(host_.framework->taskManager().FlushSettings());
    });
}

result_t SettingsControl::Export(std::u16string_view path) {
    if (path.empty()) return eInvalidArgument;
    return Guarded(host_.tracer.get(), [&] { return SaveFile(string16_t(path), MakeExport()); });
}

string8_t SettingsControl::MakeExport() {
    const windows::RevertToSelfScope asService;
    ost::cProfileEx product;
    Check(OstrelErrorToTuvaResult(host_.framework->taskManager().GetProfileInfo("Product", product)));
    SettingsFileWriter file(host_, SettingsFileWriter::Reader::User, std::move(product), kSettingsVersion);
    file.AddServices(*host_.services);
    return file.Finish();
}

}  // namespace host::migration
