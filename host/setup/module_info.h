// Provides the signatures and versions of program files. `GetModuleInfoByPath` and `CheckTrust` check
// signatures in the same way.
#pragma once

#include <atomic>

#include "tuva/host/module_info.h"

namespace host::setup {

class ModuleInfo final : public tuva::Implements<tuva::IModuleInfoProvider, tuva::IFileTrustChecker,
                                                 tuva::IModuleVersionInfoExtractor> {
public:
    tuva::result_t GetModuleInfoByPath(std::u16string_view path,
                                       tuva::InterfacePtr<tuva::IModuleInfo>& info) override;
    tuva::result_t CheckTrust(tuva::IIO* file, std::uint32_t checks,
                              tuva::vector_t<tuva::string16_t>& reasons, tuva::FileTrustInfo& trust) override;
    tuva::result_t GetVersionInfoByIO(tuva::IIO* file,
                                      tuva::InterfacePtr<tuva::IModuleVersionInfoProvider>& info) override;

    // While false, `GetModuleInfoByPath` returns 0x8000006B.
    void SetInitialized(bool initialized) { initialized_ = initialized; }

private:
    std::atomic<bool> initialized_ = true;
};

}  // namespace host::setup
