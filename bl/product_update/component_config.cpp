#include "component_config.h"

#include "bl/core/product_id.h"
#include "bl/updater/component_file.h"
#include "switches.h"
#include "tuva/host/packed_io.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/file.h"

namespace bl::product_update::detail {

using tuva::InterfacePtr;
namespace filesystem = tuva::filesystem;

constexpr std::u16string_view kComponent = u"HUXCFG";

bool IsInDataFolder(tuva::IServiceLocator& locator) {
    using namespace product_platform;
    return ProductIdFromProductType(GetEnvironmentStringOrThrow(locator, u"%ProductType%")) ==
           ProductId::Vesp;
}

InterfacePtr<tuva::IIO> OpenDataFile(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                     std::u16string_view name) {
    tuva::string16_t filePath = GetEnvironmentStringOrThrow(locator, u"%DataFolder%");
    filesystem::PathAppend(filePath, name);
    const auto OpenExistingFile = [](const tuva::string16_t& path, InterfacePtr<tuva::IIO>& file) {
        return filesystem::File::Open(path,
                                      filesystem::kRead | filesystem::kShareRead | filesystem::kShareDelete,
                                      filesystem::Disposition::OpenExisting, file);
    };
    InterfacePtr<tuva::IIO> packedFile, file;
    if (Failed(TUVA_TRY(tracer, OpenExistingFile(filePath, packedFile)))) return nullptr;
    tuva::Check(tuva::Get<tuva::IPackedIOFactory>(locator)->Unpack(packedFile.get(), file));
    return file;
}

InterfacePtr<tuva::IIO> OpenStoredFile(tuva::IServiceLocator& locator, std::u16string_view name) {
    using namespace product_platform::updatable_component;
    return ComponentFile(locator, name, kComponent, LoadMode::FileSystemStorage).GetIO();
}

bool IsOurComponent(const updater::ComponentUpdate& update) {
    return std::ranges::equal(update.componentName, kComponent, tuva::text::SameIgnoreAsciiCase);
}

}  // namespace bl::product_update::detail
