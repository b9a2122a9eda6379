#include "support_archive.h"

#include "bl/core/product_id.h"
#include "report_folders.h"
#include "tuva/expect.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/token.h"
#include "winapi/known_folders.h"
#include "winapi/open_files.h"
#include "zip_writer.h"

namespace bl::error_reports {
namespace {

using tuva::result_t;
using tuva::string16_t;
using tuva::filesystem::JoinPath;

// To callers, this code means that the archive can't be created or protected.
constexpr result_t kCantCreateArchive = tuva::eUnknownException;

class SupportArchive {
public:
    SupportArchive(tuva::ITracer* tracer, tuva::IEnvironment* environment)
        : tracer_(tracer), environment_(environment), writer_(tracer) {}
    // Deletes the archive unless `Close` succeeded.
    ~SupportArchive() { writer_.Discard(); }

    result_t Create(string16_t& path) {
        string16_t desktop;
        const result_t found = TraceFailure(tracer_, GetUserDesktopFolder(desktop),
                                            "GetUserDesktopFolderPath(userDesktopFolderPath)");
        if (Failed(found)) return found;
        path = JoinPath(desktop, SupportTracesArchiveName());
        constexpr std::uint32_t kToProtect = winapi::WRITE_DAC | winapi::WRITE_OWNER;
        return writer_.Open(path, true, kToProtect) && SetAdminOnlyAccess() ? tuva::sOk : kCantCreateArchive;
    }

    bool Fill(const ReportFiles& reportFiles, tuva::DateTime since,
              const tuva::vector_t<string16_t>& additionalFiles) {
        const tuva::windows::RevertToSelfScope asService;
        if (!ZipFolder(Expand(u"%TraceRoot%"), u"ProductTraces")) return Fail(u"product traces");
        if (product_platform::GetCurrentProductId() != product_platform::ProductId::Vesp) {
            const string16_t data = Expand(u"%Data%");
            if (!data.empty() && !ZipFolder(JoinPath(data, u"Traffic"), u"TrafficDumps"))
                return Fail(u"traffic dumps");
        }
        for (const auto& dump : reportFiles.CollectReportFiles(report_file_type::SystemCrashDump, since))
            if (!ZipFile(dump.path, u"SystemDumps", Links::Refuse)) return Fail(u"system dumps");
        for (const string16_t& file : additionalFiles)
            if (!ZipFile(file, u"AdditionalFiles", Links::Follow)) return Fail(file);
        return true;
    }

    // Writes the archive's directory, so it can fail.
    bool Close() { return tuva::Expect(tracer_, writer_.Close(), "zip.Close()"); }

private:
    string16_t Expand(std::u16string_view name) const {
        return tuva::GetEnvironmentString(environment_, name);
    }

    bool Fail(std::u16string_view what) const {
        TUVA_TRACE(tracer_, 300) << "Failed to zip " << what;
        return false;
    }

    result_t GetUserDesktopFolder(string16_t& folder) const {
        winapi::WCHAR* path = nullptr;
        const winapi::HRESULT result =
            winapi::SHGetKnownFolderPath(winapi::FOLDERID_Desktop, winapi::KF_FLAG_NO_ALIAS, {}, &path);
        const std::unique_ptr<void, decltype(&winapi::CoTaskMemFree)> owner(path, &winapi::CoTaskMemFree);
        if (result < 0) {
            TUVA_TRACE(tracer_, 300) << "::SHGetKnownFolderPath failed with hresult == " << result;
            return tuva::eUnspecifiedError;
        }
        folder = path;
        return tuva::sOk;
    }

    string16_t SupportTracesArchiveName() const {
        string16_t name = u"SupportTraces-" + Expand(u"%ProductName%") + u"-" + Expand(u"%ProductVersion%");
        const auto now = tuva::datetime::ToLocalTime(tuva::DateTime::Now());
        for (const int number : {+now.year, now.month + 1, +now.day, +now.hour, +now.minute, +now.second})
            name += u"-" + tuva::ToString16(number);
        return name + u".zip";
    }

    bool SetAdminOnlyAccess() const {
        using namespace tuva::security;
        PrincipalId administrators;
        tuva::Check(GetWellKnownPrincipalSid(WellKnownPrincipal::Administrators, administrators));
        AclBuilder list;
        list.AddAllowed(administrators, winapi::GENERIC_ALL);
        const tuva::windows::RevertToSelfScope asService;  // users can't make administrators the owner
        const winapi::DWORD error =
            winapi::SetSecurityInfo(writer_.archive().get(), winapi::SE_FILE_OBJECT,
                                    winapi::OWNER_SECURITY_INFORMATION | winapi::DACL_SECURITY_INFORMATION |
                                        winapi::PROTECTED_DACL_SECURITY_INFORMATION,
                                    administrators.data(), nullptr, list.Build().get(), nullptr);
        if (error) {
            TUVA_TRACE(tracer_, 300)
                << "Failed to set admin-only access permissions to the traces archive file. err: " << error;
        }
        return !error;
    }

    bool ZipFile(const string16_t& path, std::u16string_view prefix, Links links) {
        return writer_.AddFile(path, JoinPath(prefix, tuva::filesystem::GetFileName(path)), links);
    }

    bool ZipFolder(string16_t folder, const string16_t& prefix) {
        tuva::filesystem::NormalizePath(folder);
        if (tuva::filesystem::EndsWithSeparator(folder)) folder.pop_back();  // the root of a drive
        if (!ShouldProceedFolderRemoving(folder)) return true;
        bool complete = true;
        for (const string16_t& file : FindFilesRecursive(folder, {u"*"}))
            if (!writer_.AddFile(file, prefix + file.substr(folder.size()))) complete = Fail(u"file " + file);
        return complete;
    }

    tuva::ITracer* const tracer_;
    tuva::IEnvironment* const environment_;
    ZipWriter writer_;
};

}  // namespace

result_t CreateSupportTracesArchive(tuva::ITracer* tracer, tuva::IEnvironment* environment,
                                    const ReportFiles& reportFiles, tuva::DateTime since,
                                    const tuva::vector_t<string16_t>& additionalFiles,
                                    string16_t& archivePath) {
    SupportArchive archive(tracer, environment);
    string16_t path;
    if (const result_t result = archive.Create(path); Failed(result)) return result;
    if (!archive.Fill(reportFiles, since, additionalFiles) || !archive.Close())
        return tuva::eUnspecifiedError;
    archivePath = std::move(path);
    return tuva::sOk;
}

}  // namespace bl::error_reports
