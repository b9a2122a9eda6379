// What the host knows before a package is installed.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace installer {

// Hosts may do without.
struct IInstallerAvailability : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x609BA94D};
    virtual bool IsAvailable() = 0;  // false while something else keeps the installer busy
};

// It also ends with its last reference.
struct IHeldInstallerLock : tuva::IObject {
    virtual tuva::result_t Unlock() = 0;
};
// One for the machine. Hosts may do without.
struct IInstallerLock : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x48A7CAED};
    // 0x80000221 while somebody else holds it.
    virtual tuva::result_t AcquireLock(tuva::InterfacePtr<IHeldInstallerLock>& lock) = 0;
};

struct SignatureParameters {
    std::uint32_t flags = 0;
};
struct SignatureResult {
    static constexpr std::uint32_t kSignedButUntrusted = 0x40, kNoTrustedCertificate = 0x100;

    std::uint32_t flags = 0;
    tuva::string16_t certificate;  // its description
};

// Another one than tuva::IFileSignatureVerifier: this one asks for the publisher's own signature.
struct IFileSignatureVerifier : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x64E12646};
    // 0: good; 1: bad, and the flags say why. A failure when the file can't be read.
    virtual tuva::result_t VerifySignatureByFilename(std::u16string_view path,
                                                     const SignatureParameters& parameters,
                                                     SignatureResult& result) = 0;
};

}  // namespace installer
