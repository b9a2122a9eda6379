#include "bl/vpn_features/application_provider.h"

#include <map>

#include "bl/core/logic.h"
#include "tuva/paths.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/process.h"
#include "tuva/windows/token.h"
#include "tuva/windows/version_info.h"

namespace bl::vpn_features {
namespace {

using namespace product_platform;
using tuva::result_t;
using tuva::string16_t;
using vesp::ApplicationInfo;

namespace fs = tuva::filesystem;

string16_t GetSystemFilesDirectory() {
    string16_t folder;
    if (const result_t result = fs::GetSystemDirectory(folder); Failed(result))
        throw tuva::CheckResultFailedException(
            "product_platform::windows::detail::GetSystemFilesDirectory failed ", result);
    return folder;
}

class ApplicationProvider final : public Logic<ApplicationProvider, Publishes<vesp::IApplicationProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x9B46FD13};
    static constexpr char kName[] = "ApplicationProvider";
    using Logic::Logic;

    result_t GetRunningApplications(tuva::vector_t<ApplicationInfo>& applications) override {
        return Guarded([&] {
            ByPath found;
            const result_t listed =
                tuva::windows::EnumerateProcesses([&](const winapi::PROCESSENTRY32W& process) {
                    std::ignore = Guarded([&] { Add(process.th32ProcessID, found); });
                    return true;
                });
            applications.clear();
            for (auto& [path, info] : found) applications.push_back(std::move(info));
            return listed == tuva::eNotFound ? tuva::sOk : listed;  // the end of the list
        });
    }

private:
    using ByPath = std::map<string16_t, ApplicationInfo>;

    // Uses only the first process of each program.
    void Add(std::uint32_t process, ByPath& found) const {
        string16_t path;
        tuva::Check(tuva::windows::GetProcessImagePath(process, path));
        if (found.contains(path) || fs::MatchPathWithMask(path, productMask_, fs::kInSubdirectories)) return;
        ApplicationInfo info{.path = path};
        info.isSystem =
            fs::MatchPathWithMask(path, systemMask_, fs::kInSubdirectories) ||
            !tuva::windows::ProcessHasWellKnownSid(process, tuva::security::WellKnownPrincipal::Users);
        std::ignore =
            GetFileVersionInfoString(path, tuva::VersionInfoField::ProductName, false, info.productName);
        found.emplace(std::move(path), std::move(info));
    }

    const string16_t systemMask_ = fs::JoinPath(GetSystemFilesDirectory(), u"*");
    // The variable ends with a separator, so its parent path is the product's folder itself.
    const string16_t productMask_ = fs::JoinPath(
        fs::GetParentPath(tuva::GetEnvironmentString(context().environment.get(), u"%ProductRoot%")), u"*");
};

}  // namespace

extern const LogicRegistryRecord kApplicationProvider = LogicRegistryRecord::Of<ApplicationProvider>();

}  // namespace bl::vpn_features
