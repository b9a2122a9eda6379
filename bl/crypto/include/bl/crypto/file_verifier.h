// Checks whether programs are signed by the vendor or otherwise trusted.
#pragma once

#include "tuva/host/module_info.h"
#include "tuva/service_locator.h"
#include "tuva/windows/handle.h"

namespace bl::crypto {

class FileVerifier {
public:
    FileVerifier(tuva::IServiceLocator& locator, tuva::InterfacePtr<tuva::ITracer> tracer);

    bool VerifyFile(std::u16string_view path) const;
    // Verifies a file that is about to run. No other process can change or replace it until the handle is
    // closed.
    tuva::result_t HoldVerified(std::u16string_view path, tuva::windows::Handle& file) const;

private:
    tuva::result_t VerifySignature(std::u16string_view path, tuva::IModuleInfoProvider& provider) const;
    tuva::result_t CheckFileTrust(std::u16string_view path) const;

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IFileTrustChecker> fileTrustChecker_;
};

bool IsAcceptedSigner(std::u16string_view name);

}  // namespace bl::crypto
