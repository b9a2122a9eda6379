/*
 * Answers questions about program files: who signed them, whether they count as trusted, and which
 * version they carry. Signature checks take an open file, and a lookup by path opens the file
 * first and then does the same. The objects handed out keep their own copy of what was read and
 * never return to the file. A bad signature is an answer and not an error, so callers must look at
 * the flags even when the call succeeds.
 */
#include "module_info.h"

#include "host/updater/signatures.h"
#include "tuva/exception.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/notices.h"

namespace host::setup {

using namespace tuva;

namespace {

// The two bits are independent: a signature that fits the bytes but comes from another signer
// gives `kSignatureFitsBytes` alone.
std::uint32_t FlagsOf(const updater::Signature& signature) {
    return (signature.fitsBytes ? kSignatureFitsBytes : 0) | (signature.byPublisher ? kSignedByPublisher : 0);
}

struct FileInfo final : Implements<IModuleInfo> {
    explicit FileInfo(updater::Signature found) : signature(std::move(found)) {}
    result_t GetSignature(ModuleSignature& answer) override {
        answer = {FlagsOf(signature), signature.signer};
        return sOk;
    }
    const updater::Signature signature;
};

class VersionInfo final : public Implements<IModuleVersionInfoProvider> {
public:
    explicit VersionInfo(winapi::ImageFile image) : image_(std::move(image)) {}

    result_t GetVersionInfoLocales(vector_t<VersionInfoLocale>& locales) override {
        locales.clear();
        // An image without a version offers no locale; otherwise there is exactly one.
        if (!image_.version.empty()) locales.push_back(locale());
        return sOk;
    }
    result_t QueryLocalizedVersionInfo(VersionInfoLocale wanted, ModuleVersionInfo& info) override {
        // The locale must match exactly; there is no fallback to a similar language.
        if (wanted != locale()) return eNotFound;
        return Guarded(ModuleTracer(), [&] {
            info = {Text("CompanyName"),  Text("FileDescription"), Text("FileVersion"),
                    Text("InternalName"), Text("LegalCopyright"),  Text("OriginalFilename"),
                    Text("ProductName"),  Text("ProductVersion")};
            // The version text may be missing or empty. The image's own version then takes its
            // place.
            if (info.fileVersion.empty()) info.fileVersion = text::Cast<string16_t>(image_.version);
        });
    }

private:
    VersionInfoLocale locale() const {
        // Puts the language in the upper 16 bits and the code page in the lower: 0x0409 and 0x04B0
        // give 0x040904B0.
        return VersionInfoLocale{std::uint32_t{image_.language} << 16 | image_.codePage};
    }
    // Texts are stored under a prefix, such as "string.CompanyName". A missing one gives an empty
    // text and doesn't fail the query.
    string16_t Text(const std::string& name) const {
        const auto value = image_.values.find("string." + name);
        return value == image_.values.end() ? string16_t() : text::Cast<string16_t>(value->second);
    }

    const winapi::ImageFile image_;
};

}  // namespace

result_t ModuleInfo::GetModuleInfoByPath(std::u16string_view path, InterfacePtr<IModuleInfo>& info) {
    // Cleared before the first check, so that a failed call can't leave an earlier file's object
    // with the caller.
    info.reset();
    if (!initialized_) return eNotInitialized;
    return Guarded(ModuleTracer(), [&] {
        using namespace filesystem;
        InterfacePtr<IIO> file;
        Check(File::Open(path, kRead | kShareRead, Disposition::OpenExisting, file));
        updater::Signature signature = updater::CheckImageSignature(*file);
        if (!signature.IsGood())
            winapi::Notice(std::string(text::Utf16ToUtf8(path)) +
                           " isn't signed by the publisher, or is damaged.");
        info = Make<FileInfo>(std::move(signature));
    });
}

result_t ModuleInfo::CheckTrust(IIO* file, std::uint32_t checks, vector_t<string16_t>& reasons,
                                FileTrustInfo& trust) {
    // `checks` must be exactly this value; further bits are refused, and the outputs then stay
    // untouched.
    if (!file || checks != kCheckSignature) return eInvalidArgument;
    return Guarded(ModuleTracer(), [&] {
        const updater::Signature signature = updater::CheckImageSignature(*file);
        reasons.clear();
        // `reasons` stays empty even for an untrusted file, so the verdict is in these flags
        // alone.
        trust.flags = FlagsOf(signature) | (signature.IsGood() ? kTrustedFile : 0);
    });
}

result_t ModuleInfo::GetVersionInfoByIO(IIO* file, InterfacePtr<IModuleVersionInfoProvider>& info) {
    info.reset();
    if (!file) return eInvalidArgument;
    return Guarded(ModuleTracer(), [&] {
        string8_t bytes;
        Check(ReadAll(*file, bytes));
        winapi::ImageFile image;
        // Bytes that can't be read as an image get an error of their own, apart from failures to
        // read the file.
        if (!winapi::ReadImageFile(bytes, image)) return eSystemImageBadFormat;
        info = Make<VersionInfo>(std::move(image));
        return sOk;
    });
}

}  // namespace host::setup
