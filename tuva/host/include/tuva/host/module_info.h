// Signatures and version resources of program files.
#pragma once

#include "tuva/io.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace tuva {

// Separate bits that can be combined: the first two together give 0xC. Test each with &, since ==
// fails as soon as another bit is set.
enum SignatureFlags : std::uint32_t {
    kSignatureFitsBytes = 0x4,
    kSignedByPublisher = 0x8,
    kTrustedFile = 0x400000,
};

struct ModuleSignature {
    std::uint32_t flags = 0;
    string16_t signer;
};
struct IModuleInfo : IObject {
    virtual result_t GetSignature(ModuleSignature& signature) = 0;
};
struct IModuleInfoProvider : IObject {
    static constexpr InterfaceId kIid{0x3BF386B0};
    // Returns 0x8000006B if the service isn't ready. Use IFileTrustChecker then.
    virtual result_t GetModuleInfoByPath(std::u16string_view path, InterfacePtr<IModuleInfo>& info) = 0;
};

// Starts with no bits set, so if a failed call leaves it untouched, it doesn't read as trusted.
struct FileTrustInfo {
    std::uint32_t flags = 0;
};
struct IFileTrustChecker : IObject {
    static constexpr InterfaceId kIid{0xBCD29326};
    static constexpr std::uint32_t kCheckSignature = 25;
    virtual result_t CheckTrust(IIO* file, std::uint32_t checks, vector_t<string16_t>& reasons,
                                FileTrustInfo& trust) = 0;
};

// A file's version resource in one language.
struct ModuleVersionInfo {
    string16_t companyName, fileDescription, fileVersion, internalName, legalCopyright, originalFilename,
        productName, productVersion;
};
// Has no enumerators on purpose: it can hold every 32-bit value, but plain integers don't convert
// to it implicitly.
enum class VersionInfoLocale : std::uint32_t {};  // language and code page
// Call GetVersionInfoLocales first, and pass one of its values to QueryLocalizedVersionInfo, which
// fills the texts for that one language only.
struct IModuleVersionInfoProvider : IObject {
    virtual result_t GetVersionInfoLocales(vector_t<VersionInfoLocale>& locales) = 0;
    virtual result_t QueryLocalizedVersionInfo(VersionInfoLocale locale, ModuleVersionInfo& info) = 0;
};
struct IModuleVersionInfoExtractor : IObject {
    static constexpr InterfaceId kIid{0x36515112};
    // Takes an open file, not a path as GetModuleInfoByPath does.
    virtual result_t GetVersionInfoByIO(IIO* file, InterfacePtr<IModuleVersionInfoProvider>& info) = 0;
};

}  // namespace tuva
