// Finds a product through Windows Installer, and queries the library in its folder.
#include "bl/partner/installed_product.h"

#include "bl/core/named_objects.h"
#include "bl/partner/upgrade_code.h"
#include "foreign_library.h"
#include "msi_helper.h"
#include "tuva/text.h"
#include "tuva/windows/filesystem.h"

namespace product_platform {
namespace {

using namespace bl::partner;
using tuva::Check;
using tuva::string16_t;

constexpr tuva::Version kNoVersion{.Compilation = 0xFFFFFFFF};

class ProductInfoWrapper {
public:
    explicit ProductInfoWrapper(std::u16string_view folder)
        : library_(LoadFrom(folder, kProductInfoLibrary)) {
        Resolve<CreateSetupProductInfo3>(library_, "CreateSetupProductInfo3")(&info_);
    }
    ProductInfoWrapper(const ProductInfoWrapper&) = delete;
    ~ProductInfoWrapper() {
        if (info_) info_->Release();
    }

    string16_t GetText(ProductInfoText index) const {
        Buffer text{};
        Check(Info().GetText(index, text.data(), text.size()) == 0);
        return UpToTerminator(text);
    }

    string16_t ExpandString(const char16_t* name) const {
        Buffer text{};
        return Info().ExpandString(name, text.data(), text.size()) == 0 ? UpToTerminator(text) : u"";
    }

private:
    using Buffer = std::array<char16_t, 256>;

    static string16_t UpToTerminator(const Buffer& text) {
        const auto end = std::ranges::find(text, u'\0');
        Check(end != text.end());
        return {text.begin(), end};
    }

    ISetupProductInfo& Info() const {
        Check(info_ != nullptr);
        return *info_;
    }

    const tuva::windows::Module library_;
    ISetupProductInfo* info_ = nullptr;
};

class InstalledProductInfoProvider final : public tuva::Implements<IInstalledProductInfoProvider> {
public:
    InstalledProductInfoProvider(tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop)
        : msi_(tracer, stop) {}

    vx_product::id GetProductId() override {
        std::scoped_lock lock(lock_);
        return product_;
    }
    std::uint16_t GetVersionMajor() override { return Number(ProductCode(), u"VersionMajor"); }
    std::uint16_t GetVersionMinor() override { return Number(ProductCode(), u"VersionMinor"); }
    tuva::Version GetVersion() override {
        return tuva::ParseVersion(
            tuva::text::Utf16ToUtf8(msi_.GetProductProperty(ProductCode(), u"VersionString")));
    }

    string16_t GetProductInfoText(ProductInfoText index) override { return Library()->GetText(index); }
    string16_t ExpandEnvironmentString(std::string_view name) override {
        const auto wide = tuva::text::Cast<string16_t>(name);
        return Library()->ExpandString(wide.c_str());
    }
    tuva::string8_t GetRegistryRoot() override {
        return tuva::text::Utf16ToUtf8(GetProductInfoText(ProductInfoText::RegistryRoot));
    }

    string16_t GetInstallLocation() override {
        std::scoped_lock lock(lock_);
        if (location_.empty()) location_ = msi_.GetProductProperty(ProductCode(), u"InstallLocation");
        return location_;
    }

    void SetProduct(vx_product::id product, bool reset) override {
        std::scoped_lock lock(lock_);
        if (reset || product != product_ || tuva::filesystem::IsExists(location_) != tuva::sOk) {
            product_ = product;
            productCode_.clear();
            location_.clear();
            library_.reset();
        }
        Library();
    }

private:
    // Callers can keep using a library while another one is loaded.
    std::shared_ptr<const ProductInfoWrapper> Library() {
        std::scoped_lock lock(lock_);
        if (!library_) library_ = std::make_shared<const ProductInfoWrapper>(GetInstallLocation());
        return library_;
    }

    string16_t ProductCode() {
        std::scoped_lock lock(lock_);
        if (productCode_.empty()) productCode_ = FindNewestProduct();
        return productCode_;
    }

    // During an upgrade, there are two versions, and the newer one may still wait for a reboot.
    string16_t FindNewestProduct() {
        const bool rebootPending = IsInstallRebootPending();
        tuva::Version newest = kNoVersion;
        string16_t found;
        for (const string16_t& code : msi_.GetProductCodes(UpgradeCodeOf(product_).c_str())) {
            const string16_t location = msi_.GetProductProperty(code, u"InstallLocation");
            if (location.empty()) continue;
            if (ProductInfoWrapper(location).ExpandString(u"%InstallResult%") != u"0" && rebootPending)
                continue;
            tuva::Version version = kNoVersion;
            version.Major = Number(code, u"VersionMajor");
            version.Minor = Number(code, u"VersionMinor");
            if (newest >= version) continue;
            newest = version;
            found = code;
        }
        Check(!found.empty());
        return found;
    }

    std::uint16_t Number(const string16_t& code, const char16_t* property) {
        return tuva::text::LeadingNumber<std::uint16_t>(msi_.GetProductProperty(code, property));
    }

    MsiHelper msi_;
    std::recursive_mutex lock_;  // guards the members below; held during lookups, so that each runs once
    vx_product::id product_{};
    string16_t productCode_;
    string16_t location_;
    std::shared_ptr<const ProductInfoWrapper> library_;
};

}  // namespace

tuva::InterfacePtr<IInstalledProductInfoProvider> MakeInstalledProductInfoProvider(
    tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop) {
    return tuva::Make<InstalledProductInfoProvider>(tracer, stop);
}

}  // namespace product_platform
