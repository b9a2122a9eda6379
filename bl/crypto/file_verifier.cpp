#include "bl/crypto/file_verifier.h"

#include <algorithm>

#include "tuva/host/file_factory.h"
#include "tuva/letter_case.h"
#include "tuva/windows/without_links.h"
#include "winapi/files.h"

namespace bl::crypto {

using namespace tuva;

bool IsAcceptedSigner(std::u16string_view name) {
    constexpr std::u16string_view kMaker = u"NORVANE", kOtherFirm = u"TOO VELDARO TRADING";
    return !std::ranges::search(name, kMaker, text::SameIgnoreAsciiCase).empty() ||
           std::ranges::equal(name, kOtherFirm, text::SameIgnoreAsciiCase);
}

FileVerifier::FileVerifier(IServiceLocator& locator, InterfacePtr<ITracer> tracer)
    : locator_(&locator), tracer_(std::move(tracer)), fileTrustChecker_(Get<IFileTrustChecker>(locator)) {}

bool FileVerifier::VerifyFile(std::u16string_view path) const {
    if (const auto provider = TryGet<IModuleInfoProvider>(*locator_)) {
        const result_t result = VerifySignature(path, *provider);
        if (result != eNotInitialized) return result == sOk;
    }
    return CheckFileTrust(path) == sOk;
}

result_t FileVerifier::VerifySignature(std::u16string_view path, IModuleInfoProvider& provider) const {
    InterfacePtr<IModuleInfo> info;
    result_t result = provider.GetModuleInfoByPath(path, info);
    if (Failed(result)) {
        TUVA_TRACE(tracer_.get(), 300) << "VerifySignature - can't get item module info: " << path;
        return result;
    }
    ModuleSignature signature;
    result = info->GetSignature(signature);
    if (Failed(result)) {
        TUVA_TRACE(tracer_.get(), 300) << "VerifySignature - can't item signature " << path;
        return result;
    }
    constexpr std::uint32_t kGood = kSignatureFitsBytes | kSignedByPublisher;
    if ((signature.flags & kGood) == kGood &&
        ((signature.flags & kTrustedFile) || IsAcceptedSigner(signature.signer))) {
        TUVA_TRACE(tracer_.get(), 700) << "VerifySignature - module checked successfully: " << path;
        return sOk;
    }
    TUVA_TRACE(tracer_.get(), 300) << "VerifySignature - module have invalid signature: " << path;
    return sFalse;
}

result_t FileVerifier::CheckFileTrust(std::u16string_view path) const {
    InterfacePtr<IIO> file;
    const auto files = Get<IFileFactory>(*locator_, IFileFactory::kKey);
    result_t result = files->OpenFile(path, IFileFactory::kRead, winapi::FILE_SHARE_READ,
                                      winapi::OPEN_EXISTING, winapi::FILE_ATTRIBUTE_NORMAL, file);
    if (Failed(result)) return result;
    vector_t<string16_t> reasons;
    FileTrustInfo trust;
    result = fileTrustChecker_->CheckTrust(file.get(), IFileTrustChecker::kCheckSignature, reasons, trust);
    if (Failed(result)) return result;
    constexpr std::uint32_t kNeeded = kSignatureFitsBytes | kSignedByPublisher | kTrustedFile;
    return (trust.flags & kNeeded) == kNeeded ? sOk : eInvalidSignature;
}

result_t FileVerifier::HoldVerified(std::u16string_view path, windows::Handle& file) const {
    windows::Handle held;
    const result_t opened = TUVA_TRY(
        tracer_.get(),
        filesystem::OpenFileWithoutLinks(path, winapi::GENERIC_READ, winapi::FILE_SHARE_READ, 0, held));
    if (Failed(opened)) return opened == eAccessDenied ? eInvalidSignature : opened;
    if (!VerifyFile(path)) return eInvalidSignature;
    file = std::move(held);
    return sOk;
}

}  // namespace bl::crypto
