// Host services for installing packages.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace installer {

// Optional service.
struct IInstallerAvailability : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x609BA94D};
    virtual bool IsAvailable() = 0;  // false while the installer is busy
};

// Releasing the last reference also unlocks.
struct IHeldInstallerLock : tuva::IObject {
    virtual tuva::result_t Unlock() = 0;
};
// One lock for the whole machine. Optional service.
struct IInstallerLock : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x48A7CAED};
    // Returns 0x80000221 if the lock is already held.
    virtual tuva::result_t AcquireLock(tuva::InterfacePtr<IHeldInstallerLock>& lock) = 0;
};

struct SignatureParameters {
    std::uint32_t flags = 0;
};
struct SignatureResult {
    static constexpr std::uint32_t kSignedButUntrusted = 0x40, kNoTrustedCertificate = 0x100;

    std::uint32_t flags = 0;
    tuva::string16_t certificate;  // description
};

// Accepts only the publisher's own signature. Not related to tuva::IFileSignatureVerifier.
struct IFileSignatureVerifier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x64E12646};
    // Returns 0 for a good signature, and 1 for a bad one, with the reason in the flags. Fails if the file
    // can't be read.
    virtual tuva::result_t VerifySignatureByFilename(std::u16string_view path,
                                                     const SignatureParameters& parameters,
                                                     SignatureResult& result) = 0;
};

}  // namespace installer
