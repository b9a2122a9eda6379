#include "installer_services.h"

#include "host/updater/signatures.h"
#include "pieces.h"
#include "winapi/installer_patches.h"

namespace host::updater {
namespace {

using installer::IHeldInstallerLock;
using installer::SignatureResult;
using tuva::result_t;
using Flag = std::shared_ptr<std::atomic<bool>>;

// Outlives the service, because other programs can hold this lock, too.
struct LockOfMachine {
    const Flag locked = std::make_shared<std::atomic<bool>>(false);
};

class HeldLock final : public tuva::Implements<IHeldInstallerLock> {
public:
    explicit HeldLock(Flag locked) : locked_(std::move(locked)), held_(!locked_->exchange(true)) {}
    ~HeldLock() override { std::ignore = Unlock(); }

    bool isHeld() const { return held_; }
    result_t Unlock() override {
        if (!held_.exchange(false)) return tuva::eNotLocked;
        *locked_ = false;
        return tuva::sOk;
    }

private:
    const Flag locked_;
    std::atomic<bool> held_;
};

std::uint32_t FlagsOf(const Signature& signature) {
    return (signature.present && !signature.IsGood() ? SignatureResult::kSignedButUntrusted : 0) |
           (signature.byPublisher ? 0 : SignatureResult::kNoTrustedCertificate);
}

}  // namespace

InstallerServices::InstallerServices(Host& host) : locked_(host.world.Get<LockOfMachine>().locked) {}

bool InstallerServices::IsAvailable() {
    return !winapi::IsInstallerBusy();
}

result_t InstallerServices::AcquireLock(tuva::InterfacePtr<IHeldInstallerLock>& lock) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        const auto tried = tuva::Make<HeldLock>(locked_);
        if (!tried->isHeld()) return tuva::eOperationTimeout;
        lock = tried;
        return tuva::sOk;
    });
}

result_t InstallerServices::VerifySignatureByFilename(std::u16string_view path,
                                                      const installer::SignatureParameters&,
                                                      SignatureResult& result) {
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        tuva::InterfacePtr<tuva::IIO> file;
        tuva::Check(OpenToRead(path, file));
        const Signature signature = CheckImageSignature(*file);
        result = {FlagsOf(signature), signature.signer};
        return signature.IsGood() ? tuva::sOk : tuva::sFalse;
    });
}

}  // namespace host::updater
