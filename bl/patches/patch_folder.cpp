#include "patch_folder.h"

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/without_links.h"
#include "winapi/files.h"

namespace bl::patches {
namespace {

using product_platform::MspPatch;
using tuva::result_t;
using tuva::string16_t;

constexpr std::size_t kCodeLength = winapi::kInstallerCodeSize - 1;

bool BeginsWithCode(std::u16string_view text) {
    return text.size() >= kCodeLength && text.front() == u'{' && text[kCodeLength - 1] == u'}';
}

// Returns an empty handle for a link. Throws if the package can't be opened.
tuva::windows::Handle HoldPackage(const string16_t& path) {
    // OpenFileWithoutLinks fails alike for links and unreadable packages, so rule out the latter first.
    const tuva::windows::Handle itself(winapi::CreateFileW(
        path.c_str(), winapi::GENERIC_READ, winapi::FILE_SHARE_READ, nullptr, winapi::OPEN_EXISTING,
        winapi::FILE_FLAG_OPEN_REPARSE_POINT | winapi::FILE_FLAG_BACKUP_SEMANTICS, {}));
    if (!itself) tuva::Check(tuva::windows::ResultCodeFromLastError());
    tuva::windows::Handle file;
    const result_t opened = tuva::filesystem::OpenFileWithoutLinks(
        path, winapi::GENERIC_READ, winapi::FILE_SHARE_READ, winapi::FILE_FLAG_BACKUP_SEMANTICS, file);
    if (opened != tuva::eAccessDenied) tuva::Check(opened);
    return file;
}

// Returns an empty string for a package of another family.
string16_t QuerySequence(IMsiApi& msi, IMsiDatabase& package, const PatchFamilyEntry& family) {
    string16_t query = u"SELECT Sequence FROM MsiPatchSequence WHERE PatchFamily=?";
    if (!family.productCode.empty()) query += u" AND ProductCode=?";
    const auto parameters = msi.CreateRecord(2);
    parameters->SetString(1, family.name);
    parameters->SetString(2, family.productCode);
    const auto view = package.OpenView(query);
    view->Execute(parameters.get());
    tuva::InterfacePtr<IMsiRecord> row;
    return view->Fetch(row) ? row->GetString(1) : string16_t();
}

MspPatch Import(IMsiApi& msi, const PatchFamilyEntry& family, const string16_t& path) {
    const auto package = msi.OpenDatabase(path, winapi::MSIDBOPEN_PATCHFILE);
    const string16_t revision = package->GetSummaryInformation()->GetStringProperty(winapi::PID_REVNUMBER);
    if (!BeginsWithCode(revision))
        throw tuva::CheckFailedException() << "Invalid RevisionNumber \"" << revision << "\" for " << path;
    MspPatch patch{.patchCode = revision.substr(0, kCodeLength), .packagePath = path};
    patch.localPackage = msi.GetPatchInfo(patch.patchCode, u"LocalPackage");
    patch.sequence = QuerySequence(msi, *package, family);
    return patch;
}

std::vector<string16_t> ListInstalled(IMsiApi& msi, const string16_t& productCode) {
    std::vector<string16_t> codes;
    for (string16_t code; msi.EnumPatches(productCode, codes.size(), code) == tuva::sOk;)
        codes.push_back(code);
    return codes;
}

std::vector<std::int32_t> NumbersOf(const MspPatch& patch) {
    std::vector<std::int32_t> numbers;
    for (const std::u16string_view part : tuva::text::Split(patch.sequence, u"."))
        numbers.push_back(tuva::text::LeadingNumber<std::int32_t>(part));
    return numbers;
}

void Trace(tuva::ITracer* tracer, const char* verdict, const MspPatch& patch) {
    TUVA_TRACE(tracer, 700) << verdict << patch.patchCode << ", " << patch.sequence << ", "
                            << patch.packagePath << ", " << patch.localPackage << ", "
                            << (patch.installed ? "installed" : "not installed");
}

}  // namespace

FoundPatches ScanPatchFolder(IMsiApi& msi, const PatchFamilyEntry& family, tuva::ITracer* tracer) {
    FoundPatches found;
    std::vector<string16_t> installed;
    tuva::filesystem::FindHandle search;
    result_t step = search.FindFirst(family.folder);
    for (; step == tuva::sOk; step = search.FindNext()) {
        string16_t path = search.GetFileName();
        if (!tuva::filesystem::MatchPathWithMask(path, u"*.msp")) continue;
        tuva::filesystem::PrependFolder(path, family.folder);
        tuva::windows::Handle file = HoldPackage(path);
        if (!file) {
            TUVA_TRACE(tracer, 300) << "Package " << path << " is a link";
            continue;
        }
        MspPatch patch = Import(msi, family, path);
        if (patch.sequence.empty()) {
            Trace(tracer, "Skipped ", patch);
            continue;
        }
        if (found.patches.empty()) installed = ListInstalled(msi, family.productCode);
        patch.installed = std::ranges::count(installed, patch.patchCode) != 0;
        Trace(tracer, "Found ", patch);
        found.patches.push_back(std::move(patch));
        found.held.push_back(std::move(file));
    }
    tuva::Check(step);
    std::ranges::sort(found.patches, {}, NumbersOf);
    if (!installed.empty()) found.lastInstalledPatchCode = installed.back();
    return found;
}

void RemoveExcluded(std::vector<MspPatch>& patches, std::u16string_view codes, tuva::ITracer* tracer) {
    if (codes.empty()) TUVA_TRACE(tracer, 800) << "ExcludePatches list is empty";
    for (; !codes.empty(); codes.remove_prefix(kCodeLength)) {
        tuva::Check(BeginsWithCode(codes));
        const auto excluded = std::ranges::find(patches, codes.substr(0, kCodeLength), &MspPatch::patchCode);
        if (excluded == patches.end()) continue;
        TUVA_TRACE(tracer, 700) << "Excluding patch " << excluded->patchCode;
        patches.erase(excluded);
    }
}

}  // namespace bl::patches
