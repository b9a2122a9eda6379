#include "switches.h"

#include <random>

#include "tuva/guid.h"
#include "tuva/host/environment.h"
#include "tuva/host/serialization.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "winapi/machine.h"
#include "winapi/time.h"

namespace bl::product_update {

using namespace tuva;

result_t ExpandEnvironmentString(IServiceLocator& locator, std::u16string_view placeholder,
                                 string16_t& value) {
    InterfacePtr<IEnvironment> environment;
    Check(GetInterfaceNoThrow(locator, environment));
    const result_t result = environment->ExpandEnvironmentVars(placeholder, value);
    return Succeeded(result) && value == placeholder ? eNotFound : result;
}

string16_t GetEnvironmentStringOrThrow(IServiceLocator& locator, std::u16string_view placeholder) {
    string16_t value;
    Check(ExpandEnvironmentString(locator, placeholder, value));
    return value;
}

bool IsEnvironmentSwitchOn(IServiceLocator& locator, std::u16string_view placeholder) {
    string16_t value;
    return Succeeded(ExpandEnvironmentString(locator, placeholder, value)) && value == u"1";
}

bool IsProductUpdateTestMode(IServiceLocator& locator) {
    static winapi::PerProcess<bool> on;
    return on.Get([&] { return IsEnvironmentSwitchOn(locator, u"%ProductUpdateTest%"); });
}

bool IsSbsSwitchSkipped(IServiceLocator& locator) {
    static winapi::PerProcess<bool> on;
    return on.Get([&] { return IsEnvironmentSwitchOn(locator, u"%ProductUpdateSkipSbs%"); });
}

namespace {

constexpr char16_t kTestXmlPath[] = u"%ProductUpdateTestXmlPath%";

result_t LoadObjFromXml(IServiceLocator& locator, std::u16string_view path, any_struct_t& structure) {
    ITracer* const tracer = ModuleTracer();
    InterfacePtr<IXmlStorageFactory> documents;
    result_t result = TUVA_TRY(tracer, GetInterfaceNoThrow(locator, documents));
    if (Failed(result)) return result;
    InterfacePtr<IStorage> document;
    result = TUVA_TRY(tracer, documents->CreateXmlStorageFromFile(path, true, document));
    if (Failed(result)) return result;
    InterfacePtr<IStructureXmlSerializer> serializer;
    result = TUVA_TRY(tracer, GetInterfaceNoThrow(locator, serializer));
    if (Failed(result)) return result;
    return TUVA_TRY(tracer, serializer->Deserialize(structure, document.get()));
}

}  // namespace

bool HasTestXmlPath(IServiceLocator& locator) {
    string16_t path;
    return Succeeded(ExpandEnvironmentString(locator, kTestXmlPath, path));
}

result_t LoadTestVerCheck(IServiceLocator& locator, ipm::VerCheck& announcement) {
    return Guarded(ModuleTracer(), [&] {
        string16_t path;
        result_t result = TUVA_TRY(ModuleTracer(), ExpandEnvironmentString(locator, kTestXmlPath, path));
        if (Failed(result)) return result;
        any_struct_t loaded{ipm::VerCheck()};
        result = LoadObjFromXml(locator, path, loaded);
        if (Succeeded(result)) announcement = Cast<ipm::VerCheck>(loaded);
        return result;
    });
}

string16_t GetInstalledByTfuCampaignId(IServiceLocator& locator) {
    return GetEnvironmentString(TryGet<IEnvironment>(locator).get(), u"%InstalledByTfuCampaignId%");
}

std::chrono::minutes GetProductUpdateStartDelay(IServiceLocator& locator) {
    string16_t text;
    if (Failed(ExpandEnvironmentString(locator, u"%ProductUpdateStartDelay%", text)) || text.empty())
        return std::chrono::minutes(IsProductUpdateTestMode(locator) ? 1 : 15);
    return std::chrono::minutes(std::max(1, text::LeadingNumber<std::int32_t>(text)));
}

std::int32_t GetPcType(IServiceLocator& locator) {
    string16_t text;
    if (Failed(ExpandEnvironmentString(locator, u"%PcType%", text))) return 0;
    return text::LeadingNumber<std::int32_t>(text);
}

std::uint32_t GetPcIdHash(IServiceLocator& locator) {
    const Guid id = ParseGuidHexText(GetEnvironmentStringOrThrow(locator, u"%PCID%"));
    std::uint32_t hash = 0;
    for (std::size_t i = 0; i < id.size(); ++i) hash ^= std::uint32_t{id[i]} << (i % 4 * 8);
    return hash;
}

Version ParseVersion(std::u16string_view text) {
    Check(!text.empty());
    return tuva::ParseVersion(text::Utf16ToUtf8(text));
}

bool ShouldSendRandomSample(IServiceLocator& locator) {
    if (IsProductUpdateTestMode(locator)) return true;
    std::mt19937 generator(static_cast<std::uint32_t>(winapi::GetTickCount64()));
    const int value = std::uniform_int_distribution(0, 4)(generator) + 1;
    TUVA_TRACE(ModuleTracer(), 700) << "Should send random value: " << value;
    return value == 1;
}

}  // namespace bl::product_update
