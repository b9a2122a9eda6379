#include "bl/product_update/startup_resources.h"

#include "bl/core/package.h"
#include "tuva/host/file_factory.h"
#include "tuva/host/module_info.h"
#include "tuva/windows/library.h"
#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/string_resources.h"

namespace bl::product_update {

using namespace tuva;

namespace {

class StartupResourcesExtractor final : public Implements<IStartupResourcesExtractor> {
public:
    static constexpr ClassId kClassId{0x60C4C05D};

    explicit StartupResourcesExtractor(IServiceLocator& locator)
        : environment_(locator), extractor_(Get<IModuleVersionInfoExtractor>(locator)) {}

    result_t GetStartupString(std::u16string_view path, string16_t& text) override {
        constexpr winapi::UINT kProductName = 200;
        const windows::Module module(winapi::LoadLibraryExW(
            string16_t(path).c_str(), {},
            winapi::LOAD_LIBRARY_AS_DATAFILE | winapi::LOAD_LIBRARY_AS_IMAGE_RESOURCE));
        if (!module) return TUVA_TRY(tracer(), windows::ResultCodeFromLastError());
        char16_t buffer[100];
        winapi::SetLastError(0);
        const int length = winapi::LoadStringW(module.get(), kProductName, buffer, std::size(buffer));
        if (length > 0) return text.assign(buffer, length), sOk;
        const winapi::DWORD error = winapi::GetLastError();
        TUVA_TRACE(tracer(), 500) << "LoadStringW has returned 0. Last error: " << error;
        return windows::ResultCodeFromSystemError(error);
    }

    result_t GetStartupVersion(std::u16string_view path, string16_t& text) override {
        return Guarded(tracer(), [&] {
            InterfacePtr<IIO> file;
            const auto files = Get<IFileFactory>(*environment_.locator, IFileFactory::kKey);
            result_t result = TUVA_TRY(
                tracer(), files->OpenFile(path, IFileFactory::kRead, winapi::FILE_SHARE_READ,
                                          winapi::OPEN_EXISTING, winapi::FILE_ATTRIBUTE_NORMAL, file));
            if (Failed(result)) return result;
            InterfacePtr<IModuleVersionInfoProvider> provider;
            result = TUVA_TRY(tracer(), extractor_->GetVersionInfoByIO(file.get(), provider));
            if (Failed(result)) return result;
            vector_t<VersionInfoLocale> locales;
            result = TUVA_TRY(tracer(), provider->GetVersionInfoLocales(locales));
            if (Failed(result)) return result;
            if (locales.empty()) return TUVA_TRY(tracer(), eNotFound);
            ModuleVersionInfo info;
            result = TUVA_TRY(tracer(), provider->QueryLocalizedVersionInfo(locales.front(), info));
            if (Succeeded(result)) text = std::move(info.fileVersion);
            return result;
        });
    }

private:
    ITracer* tracer() const { return environment_.tracer.get(); }

    const ObjectEnvironment environment_;
    const InterfacePtr<IModuleVersionInfoExtractor> extractor_;
};

}  // namespace

extern const product_platform::ServiceObject kStartupResourcesExtractor =
    product_platform::ServiceObject::Of<StartupResourcesExtractor>();

}  // namespace bl::product_update
