// Private data folders for the users' web views. Users can change the folders above, and the service deletes
// and creates folders with its own rights. So it first makes sure that no folder above is a link.
#include <unordered_map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/network/user_resources.h"
#include "bl/notifications/ui_sessions.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/protected_folder.h"
#include "tuva/windows/remove.h"
#include "tuva/windows/token.h"
#include "tuva/windows/without_links.h"
#include "winapi/open_files.h"

namespace bl::network {
namespace {

using namespace product_platform;
using namespace tuva::filesystem;
using namespace tuva::security;
using tuva::result_t;
using tuva::string16_t;
using tuva::windows::Handle;

result_t OpenExistingFolderWithoutLinks(std::u16string_view path, Handle& folder) {
    return OpenFileWithoutLinks(path, winapi::READ_CONTROL | winapi::WRITE_DAC,
                                winapi::FILE_SHARE_READ | winapi::FILE_SHARE_WRITE,
                                winapi::FILE_FLAG_BACKUP_SEMANTICS, folder);
}

// While the handle is open, the folder can't be replaced with a link.
result_t HoldFolder(const string16_t& path, Handle& folder) {
    return OpenFileWithoutLinks(path, winapi::FILE_READ_DATA, winapi::FILE_SHARE_READ,
                                winapi::FILE_FLAG_BACKUP_SEMANTICS, folder);
}

// Creates missing folders, each while holding its parent.
Handle MakeAndHoldFolder(const string16_t& path) {
    Handle folder;
    result_t result = HoldFolder(path, folder);
    const string16_t parent = GetParentPath(path);
    if (IsMissing(result) && !parent.empty() && parent != path) {
        const Handle above = MakeAndHoldFolder(parent);
        tuva::Check(CreateDirectories(path));
        result = HoldFolder(path, folder);
    }
    tuva::Check(result);
    return folder;
}

result_t RemoveUserFolder(const string16_t& path) {
    Handle above;
    const result_t result = HoldFolder(GetParentPath(path), above);
    return Failed(result) ? result : RemoveWhateverIsAt(path);
}

void TryGrantAccess(tuva::ITracer* tracer, const string16_t& path, const Handle& folder,
                    const PrincipalId& user) {
    TUVA_TRACE(tracer, 700) << "Try grant access for path " << path << ", will add user sid " << true;
    AclBuilder acl;
    acl.AddAllowed(WellKnownPrincipal::LocalSystem, winapi::GENERIC_ALL);
    acl.AddAllowed(WellKnownPrincipal::Administrators, winapi::GENERIC_ALL);
    acl.AddAllowed(user, winapi::GENERIC_ALL);
    const winapi::DWORD error = winapi::SetSecurityInfo(
        folder.get(), winapi::SE_FILE_OBJECT,
        winapi::DACL_SECURITY_INFORMATION | winapi::PROTECTED_DACL_SECURITY_INFORMATION, nullptr, nullptr,
        acl.Build().get(), nullptr);
    if (error)
        throw tuva::CheckResultFailedException(tuva::windows::ResultCodeFromSystemError(error))
            << "SetSecurityInfo failed. err: " << error;
}

class WebViewProtectionLogic final
    : public Logic<WebViewProtectionLogic, ManagedByHost, Serves<IWebViewProtection>,
                   Listens<IUiSessionEvents>, CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x033FC6D8};
    static constexpr char kName[] = "WebViewProtectionLogic";

    explicit WebViewProtectionLogic(Context context) : Logic(std::move(context)) {
        tuva::Check(Subscribe<IUiSessionEvents>());
    }

    result_t GetWebViewFolder(string16_t& path) override {
        return Guarded([&] {
            tuva::windows::AccessToken token;
            tuva::Check(OpenCurrentThreadToken(token));
            PrincipalId user;
            if (const result_t result = token.GetUserSid(user); Failed(result))
                throw tuva::CheckResultFailedException(result) << "Failed to get principal id";
            string16_t sid;
            if (const result_t result = ConvertPrincipalIdToString(user, sid); Failed(result))
                throw tuva::CheckResultFailedException(result) << "Failed to convert principal id";

            std::scoped_lock lock(generalLock_);
            auto known = folders_.find(sid);
            if (known == folders_.end()) known = folders_.emplace(sid, CreateFolder(user, sid)).first;
            path = known->second;
        });
    }

    result_t OnUiConnected(const UiSessionInfo&) override { return tuva::sOk; }

    result_t OnUiDisconnected(const UiSessionInfo& session) override {
        return Guarded([&] {
            std::unique_lock lock(generalLock_);
            const auto entry = folders_.extract(tuva::text::Cast<string16_t>(session.userSid));
            lock.unlock();
            if (!entry) return;
            const result_t result = RemoveUserFolder(entry.mapped());
            TUVA_TRACE(tracer(), 700) << "Removed folder " << entry.mapped() << " for user " << entry.key()
                                      << " with result " << result;
        });
    }

    result_t OnGoingToStop() override {
        return Guarded([&] {
            std::ignore = Unsubscribe<IUiSessionEvents>();
            std::unique_lock lock(generalLock_);
            const Folders folders = std::exchange(folders_, {});
            lock.unlock();
            for (const auto& [sid, path] : folders) std::ignore = RemoveUserFolder(path);
        });
    }

private:
    using Folders = std::unordered_map<string16_t, string16_t, std::hash<std::u16string_view>>;  // by SID

    string16_t CreateFolder(const PrincipalId& user, const string16_t& sid) {
        const tuva::windows::RevertToSelfScope asService;
        string16_t folderPath =
            tuva::GetEnvironmentStringFromLocator(&*context().locator, u"%CompanyAppDataRoot%");
        for (const std::u16string_view name : {u"WebView", u"Common", sid.c_str()})
            PathAppend(folderPath, name);

        const Handle above = MakeAndHoldFolder(GetParentPath(folderPath));
        const result_t removed = RemoveWhateverIsAt(folderPath);
        TUVA_TRACE(tracer(), 700) << "Removed folder " << folderPath << " with code " << removed;
        tuva::Check(CreateDirectories(folderPath));
        Handle pathHandle;
        tuva::Check(TUVA_TRY(tracer(), OpenExistingFolderWithoutLinks(folderPath, pathHandle)));
        // The old folder remains if a file in it is open.
        if (IsOwnedByOthers(pathHandle, user)) throw tuva::ResultCodeException(tuva::eAccessDenied);
        TryGrantAccess(tracer(), folderPath, pathHandle, user);
        TUVA_TRACE(tracer(), 700) << "Successfully created folder " << folderPath << " for user " << sid;
        return folderPath;
    }

    Folders folders_;
};

}  // namespace

extern const LogicRegistryRecord kWebViewProtectionLogic = LogicRegistryRecord::Of<WebViewProtectionLogic>();

}  // namespace bl::network
