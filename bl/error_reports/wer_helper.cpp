#include "wer_helper.h"

#include <set>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/product_id.h"
#include "ostrel/records/bl_settings.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/registry.h"
#include "tuva/windows/temp_folder.h"
#include "tuva/windows/token.h"
#include "winapi/system.h"

namespace bl::error_reports {
namespace {

using namespace product_platform;
using product_info::GetProductInfo;
using tuva::string16_t;
using tuva::windows::RegKey;

constexpr char16_t kLocalDumps[] = u"SOFTWARE\\Microsoft\\Windows\\Windows Error Reporting\\LocalDumps";
constexpr std::uint32_t kCustomDump = 0;
constexpr std::uint32_t kDumpsKept = 10;
// All accessible memory and its map, handles, unloaded modules, threads, and tokens.
constexpr std::uint32_t kDumpContents = 0x00061926;

struct ExecutableUnit {
    std::u16string_view path;  // relative to the product's folder
    std::uint32_t protectionType;
    std::uint32_t invisibilityType;
};

std::vector<ExecutableUnit> SuiteExecutables(const product_info::ProductInfo& product) {
    return {
        {product.serviceExecutable, 1, 1},
        {product.commandLineExecutable, 1, 1},
        {u"dumpwriter.exe", 1, 3},
        {u"x64\\dumpwriter.exe", 1, 3},
        {u"Restore\\dumpwriter.exe", 1, 3},
        {u"uninstall_host.exe", 1, 0},
        {u"plugin_host.exe", 1, 0},
        {u"upgrade.exe", 1, 0},
        {u"troubleshoot.exe", 1, 0},
        {u"x64\\shadow_bridge.exe", 1, 0},
        {u"x64\\driver_helper.exe", 1, 0},
        {u"x64\\package_registrator.exe", 1, 0},
        {u"Restore\\restore_tool.exe", 1, 0},
        {u"incompatible_remover.exe", 1, 0},
        {u"plugin_setup.exe", 1, 0},
        {product.uiExecutable, 1, 0},
    };
}

bool IsUiWatched() {
    return GetProductInfo().GetUInt32(u"ForceWerfaultForUI", 0) != 0;
}

struct LessIgnoringCase {
    bool operator()(const string16_t& a, const string16_t& b) const {
        return winapi::CompareStringW(winapi::LOCALE_INVARIANT, winapi::NORM_IGNORECASE, a.c_str(), -1,
                                      b.c_str(), -1) == winapi::CSTR_LESS_THAN;
    }
};

RegKey CreateKey(winapi::HKEY parent, std::u16string_view path) {
    RegKey key;
    tuva::Check(key.Create(parent, path, winapi::KEY_ALL_ACCESS | winapi::KEY_WOW64_64KEY));
    return key;
}

void SetValue(const RegKey& key, const char16_t* name, winapi::DWORD type, const void* data,
              std::size_t size) {
    tuva::Check(tuva::windows::ResultCodeFromSystemError(
        winapi::RegSetValueExW(key.get(), name, 0, type, data, static_cast<winapi::DWORD>(size))));
}

void SetNumber(const RegKey& key, const char16_t* name, std::uint32_t number) {
    SetValue(key, name, winapi::REG_DWORD, &number, sizeof(number));
}

bool WritesDumps(const ost::Serializable& settings) {
    const auto* const own = ost::Cast<ost::cBLSettingsBase>(&settings);
    tuva::Check(own != nullptr);
    return own->m_bEnableDumpWriting != 0;
}

class WerHelperLogicBase final : public Logic<WerHelperLogicBase, CreatedBy<IProductSettingsChangedEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xBC14507B};
    static constexpr char kName[] = "WerHelperLogicBase";
    using Logic::Logic;

    tuva::result_t OnProductSettingsChanged(const ost::Serializable& before,
                                            const ost::Serializable& now) override {
        return Guarded([&] {
            const bool enable = WritesDumps(now);
            if (enable == WritesDumps(before)) return;
            TUVA_TRACE(tracer(), 700) << "WerFault configuration changed: m_bEnableDumpWriting=" << enable;
            const tuva::windows::RevertToSelfScope asService;  // the user can't write there
            wer_helper::UpdateRegistryKeys(tracer(), GetVespExecutableUnits(tracer()),
                                           GetDumpFolder(GetProductInfo()), enable);
        });
    }
};

}  // namespace

ExecutableNames GetExecutableUnits(tuva::ITracer* tracer) {
    return GetCurrentProductId() == ProductId::Vesp ? GetVespExecutableUnits(tracer)
                                                    : GetSuiteExecutableUnits(tracer);
}

ExecutableNames GetVespExecutableUnits(tuva::ITracer* tracer) {
    ExecutableNames names{GetProductInfo().serviceExecutable};
    if (IsUiWatched()) names.push_back(GetProductInfo().uiExecutable);
    for (const string16_t& name : names) {
        TUVA_TRACE(tracer, 700) << "Add into ExecutablesUnitsVesp " << name;
    }
    return names;
}

ExecutableNames GetSuiteExecutableUnits(tuva::ITracer* tracer) {
    const product_info::ProductInfo& product = GetProductInfo();
    const bool withUi = IsUiWatched();
    std::set<string16_t, LessIgnoringCase> names;
    for (const ExecutableUnit& unit : SuiteExecutables(product)) {
        if (!withUi && tuva::text::EqualsIgnoreCase(unit.path, product.uiExecutable)) {
            TUVA_TRACE(tracer, 700) << "Exclude from ExecutablesUnits " << unit.path;
            continue;
        }
        TUVA_TRACE(tracer, 700) << "rootExecutablesForCurrentSDInstance path=" << unit.path
                                << "; protectionType=" << unit.protectionType
                                << "; invisibilityType=" << unit.invisibilityType;
        names.emplace(tuva::filesystem::GetFileName(unit.path));
    }
    return {names.begin(), names.end()};
}

string16_t GetDumpFolder(const product_info::ProductInfo& product, std::u16string_view configured) {
    namespace fs = tuva::filesystem;
    string16_t folder;
    if (!configured.empty()) {
        product.ExpandEnvironmentStrings(configured, folder);
    } else {
        folder = product.GetEnvironmentString(u"%TraceRoot%");
        if (folder.empty()) folder = product.GetEnvironmentString(u"%DataRoot%");
    }
    if (!folder.empty() && fs::IsExists(folder) == tuva::sOk) return folder;
    if (string16_t temporary; Succeeded(fs::GetTempFolder(temporary)))
        std::ignore = fs::GetLongPath(temporary, folder);
    return folder;
}

void wer_helper::UpdateRegistryKeys(tuva::ITracer* tracer, const ExecutableNames& names,
                                    const string16_t& folder, bool enable) {
    const RegKey localDumps = CreateKey(winapi::HKEY_LOCAL_MACHINE, kLocalDumps);
    const std::uint32_t count = enable ? kDumpsKept : 0;
    for (const string16_t& name : names) {
        TUVA_TRACE(tracer, 700) << "wer_helper::UpdateRegistryKeys Creating/updating registry keys in1 for "
                                << name << " with count " << count << " and path " << folder;
        const RegKey key = CreateKey(localDumps.get(), name);
        SetNumber(key, u"DumpType", kCustomDump);
        SetValue(key, u"DumpFolder", winapi::REG_SZ, folder.c_str(), (folder.size() + 1) * sizeof(char16_t));
        SetNumber(key, u"DumpCount", count);
        SetNumber(key, u"CustomDumpFlags", kDumpContents);
    }
}

extern const LogicRegistryRecord kWerHelper = LogicRegistryRecord::Of<WerHelperLogicBase>();

}  // namespace bl::error_reports
