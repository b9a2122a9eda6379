#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/core/reboot_manager.h"
#include "msi_library.h"
#include "tuva/text.h"
#include "tuva/windows/resumable_marker.h"

namespace bl::patches {
namespace {

using namespace product_platform;
using namespace winapi;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::string16_t;

constexpr std::uint32_t kLibraryLoads = 0xFFFFFFFF;
constexpr std::uint32_t kRebootsUntilSignal = 3;

// Calls `read` with a growing buffer and its size until the text fits.
template <class Read>
UINT ReadGrowing(string16_t& text, Read read) {
    constexpr DWORD kStep = 256;
    UINT error = ERROR_MORE_DATA;
    for (DWORD room = kStep; error == ERROR_MORE_DATA; room += kStep) {
        text.assign(room, u'\0');
        DWORD size = room;
        error = read(text.data(), &size);
    }
    text.resize(std::u16string_view(text.c_str()).size());
    return error;
}

class MsiApi final
    : public Logic<MsiApi, Requires<IProductRunInfo>, Serves<IMsiApi>, CreatedBy<IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x04EB5997};
    static constexpr char kName[] = "msi";
    using Logic::Logic;

    result_t OnStartup(bool firstStartInSession) override {
        startupFlag_ = firstStartInSession;
        return tuva::sOk;
    }

    std::uint32_t GetLastInstallerError() override { return lastInstallerError_; }

    result_t MapInstallerError(std::uint32_t error) override {
        lastInstallerError_ = error;
        return error == ERROR_NO_MORE_ITEMS ? tuva::eNotFound
                                            : tuva::windows::ResultCodeFromSystemError(error);
    }

    bool IsSuccessCode(std::uint32_t error) override {
        return error == ERROR_SUCCESS || error == ERROR_SUCCESS_REBOOT_INITIATED ||
               error == ERROR_SUCCESS_REBOOT_REQUIRED;
    }

    result_t EnableLog(std::uint32_t mode, const string16_t& path, std::uint32_t attributes) override {
        return MapInstallerError(Load().MsiEnableLogW(mode, path.c_str(), attributes));
    }

    result_t EnumPatches(const string16_t& productCode, std::uint32_t index, string16_t& patchCode) override {
        patchCode.clear();
        const MsiLibrary& msi = Load();
        char16_t code[kInstallerCodeSize] = {};
        string16_t transforms;
        const UINT error = ReadGrowing(transforms, [&](char16_t* buffer, DWORD* size) {
            return msi.MsiEnumPatchesW(productCode.c_str(), index, code, buffer, size);
        });
        if (error == ERROR_SUCCESS) patchCode = code;
        return MapInstallerError(error);
    }

    string16_t GetPatchInfo(const string16_t& patchCode, const string16_t& property) override {
        const MsiLibrary& msi = Load();
        string16_t value;
        const UINT error = ReadGrowing(value, [&](char16_t* buffer, DWORD* size) {
            return msi.MsiGetPatchInfoW(patchCode.c_str(), property.c_str(), buffer, size);
        });
        const result_t result = MapInstallerError(error);
        if (error == ERROR_SUCCESS) return value;
        if (error != ERROR_UNKNOWN_PRODUCT)
            throw tuva::ResultCodeException(result)
                << "Failed to read patch info property " << property << " for patch " << patchCode;
        TUVA_TRACE(tracer(), 700) << "Patch " << patchCode << " is not installed.";
        return {};
    }

    result_t ApplyPatch(const string16_t& packagePath, const string16_t&,
                        const string16_t& commandLine) override {
        const MsiLibrary& msi = Load();
        const int level = msi.MsiSetInternalUI(INSTALLUILEVEL_NONE, nullptr);
        if (level == INSTALLUILEVEL_NOCHANGE) {
            TUVA_TRACE(tracer(), 300) << "Failed to change UILevel";
            lastInstallerError_ = ERROR_INSTALL_FAILURE;  // callers use it to tell whether the patch failed
            return tuva::eUnspecifiedError;
        }
        const UINT error =
            msi.MsiApplyPatchW(packagePath.c_str(), nullptr, INSTALLTYPE_DEFAULT, commandLine.c_str());
        msi.MsiSetInternalUI(level, nullptr);
        return MapInstallerError(error);
    }

    InterfacePtr<IMsiDatabase> OpenDatabase(const string16_t& path, std::uintptr_t persistMode) override {
        return OpenMsiDatabase({InterfacePtr<IMsiApi>(this), Load()}, path, persistMode);
    }

    InterfacePtr<IMsiRecord> CreateRecord(std::uint32_t fields) override {
        return CreateMsiRecord({InterfacePtr<IMsiApi>(this), Load()}, fields);
    }

private:
    const MsiLibrary& Load() {
        std::unique_lock lock(generalLock_);
        if (!library_) {
            tuva::windows::Module module(LoadLibraryA("msi.dll"));
            if (!module) {
                const DWORD error = GetLastError();
                lock.unlock();
                NoteLoadFailure(error);
                throw tuva::CheckResultFailedException(tuva::windows::ResultCodeFromSystemError(error));
            }
            library_.emplace(std::move(module));
        }
        lock.unlock();
        rebootsBeforeMsiDllLoadFailure_ = kLibraryLoads;
        return *library_;
    }

    // Alerts a debugger or monitor of this process if the library is still missing after three reboots.
    void NoteLoadFailure(DWORD error) {
        const tuva::string8_t message = "Failed to load msi.dll: error " + tuva::ToString(error);
        TUVA_TRACE(tracer(), 300) << message;
        const std::uint32_t now = Get<IProductRunInfo>().GetRebootsSinceInstall();
        const std::uint32_t first = rebootsBeforeMsiDllLoadFailure_;
        if (first == kLibraryLoads) {
            rebootsBeforeMsiDllLoadFailure_ = now;
        } else if (now - first == kRebootsUntilSignal && startupFlag_.exchange(false)) {
            tuva::windows::RaiseResumableMarker(message.c_str());
        }
    }

    std::atomic<std::uint32_t> lastInstallerError_ = 0;
    std::optional<MsiLibrary> library_;  // set once, guarded by `generalLock_`
    PersistentParam<std::uint32_t> rebootsBeforeMsiDllLoadFailure_{*this, "RebootsBeforeMsiDllLoadFailure",
                                                                   kLibraryLoads};
    std::atomic<bool> startupFlag_ = false;
};

}  // namespace

extern const LogicRegistryRecord kMsiApi = LogicRegistryRecord::Of<MsiApi>();

}  // namespace bl::patches
