#pragma once

#include <atomic>

#include "host/process/host.h"
#include "tuva/host/installer_services.h"

namespace host::updater {

class InstallerServices final
    : public tuva::Implements<installer::IInstallerAvailability, installer::IInstallerLock,
                              installer::IFileSignatureVerifier> {
public:
    explicit InstallerServices(Host& host);

    bool IsAvailable() override;
    tuva::result_t AcquireLock(tuva::InterfacePtr<installer::IHeldInstallerLock>& lock) override;
    tuva::result_t VerifySignatureByFilename(std::u16string_view path, const installer::SignatureParameters&,
                                             installer::SignatureResult& result) override;

private:
    const std::shared_ptr<std::atomic<bool>> locked_;
};

}  // namespace host::updater
