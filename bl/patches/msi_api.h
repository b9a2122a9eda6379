// Interfaces to Windows Installer. Functions without a result code throw on failure, and all calls into the
// installer throw while "msi.dll" can't be loaded.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "winapi/installer_patches.h"

namespace bl::patches {

struct IMsiRecord : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x94323FDB};
    virtual winapi::MSIHANDLE GetHandle() = 0;
    // Field numbers start at 1.
    virtual std::int32_t GetInteger(std::uint32_t field) = 0;
    virtual tuva::string16_t GetString(std::uint32_t field) = 0;
    virtual void SetInteger(std::uint32_t field, std::int32_t value) = 0;
    virtual void SetString(std::uint32_t field, const tuva::string16_t& text) = 0;
};

struct IMsiView : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x1136FDCB};
    virtual void Execute(IMsiRecord* parameters) = 0;
    virtual bool Fetch(tuva::InterfacePtr<IMsiRecord>& row) = 0;  // false after the last row
};

struct IMsiSummaryInfo : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x15A13CAB};
    virtual tuva::string16_t GetStringProperty(std::uint32_t id) = 0;
};

struct IMsiDatabase : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x15130D4F};
    virtual tuva::InterfacePtr<IMsiSummaryInfo> GetSummaryInformation() = 0;
    virtual tuva::InterfacePtr<IMsiView> OpenView(const tuva::string16_t& query) = 0;
};

struct IMsiApi : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xB343B74C};
    // Returns the installer's latest error code, which all callers share.
    virtual std::uint32_t GetLastInstallerError() = 0;
    virtual tuva::result_t MapInstallerError(std::uint32_t error) = 0;  // also stores it as the last error
    // Also true for the codes that announce a reboot, although `MapInstallerError` maps them to failures.
    virtual bool IsSuccessCode(std::uint32_t error) = 0;

    virtual tuva::result_t EnableLog(std::uint32_t mode, const tuva::string16_t& path,
                                     std::uint32_t attributes) = 0;
    // Returns 0x8000004C after the last patch.
    virtual tuva::result_t EnumPatches(const tuva::string16_t& productCode, std::uint32_t index,
                                       tuva::string16_t& patchCode) = 0;
    // Returns an empty string if the patch isn't installed.
    virtual tuva::string16_t GetPatchInfo(const tuva::string16_t& patchCode,
                                          const tuva::string16_t& property) = 0;
    // Shows no window. Ignores `productCode`, because the package specifies its product.
    virtual tuva::result_t ApplyPatch(const tuva::string16_t& packagePath,
                                      const tuva::string16_t& productCode,
                                      const tuva::string16_t& commandLine) = 0;
    virtual tuva::InterfacePtr<IMsiDatabase> OpenDatabase(const tuva::string16_t& path,
                                                          std::uintptr_t persistMode) = 0;
    virtual tuva::InterfacePtr<IMsiRecord> CreateRecord(std::uint32_t fields) = 0;
};

}  // namespace bl::patches
