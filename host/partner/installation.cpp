/*
 * Puts partner products on the machine and takes them off again: library files, registry values, a
 * Windows Installer entry, and a key whose existence means "installed". `Install` and `Remove`
 * drive the work through the value, folder and version functions, and all of them draw on one
 * constant product table. The product info libraries are registered separately from their files,
 * and their export creates objects that read the registry values at the time of the question.
 * Products missing from the table have only the key, so whatever goes through `Get` fails for
 * them.
 */
#include "host/partner/installation.h"

#include "bl/partner/product_info_library.h"
#include "bl/partner/upgrade_code.h"
#include "host/process/installation.h"
#include "host/process/require.h"
#include "libraries.h"
#include "tuva/text.h"
#include "tuva/windows/remove.h"
#include "winapi/installer.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/registry.h"
#include "winapi/machine/services.h"

namespace host::partner {
namespace {

using namespace product_platform;
using vx_product::id;

constexpr char kVersion[] = "21.3.10.391";

// The texts are literals with static lifetime, so `SetupProductInfo` can keep a reference to an
// entry. `guid` is narrow, unlike the rest, because `kSuiteGuid` is shared with the loader's
// check; `TextOf` widens it.
struct Product {
    vx_product::id id;
    const char16_t* name;
    const char16_t* type;
    const char16_t* service;
    const char16_t* productCode;
    const char* guid;
};
constexpr Product kProducts[] = {
    {id::Hux, u"Hux", u"hux", kSuiteService, u"{8E27B0C4-61DF-4A93-B5C8-04D7F93A26E1}", kSuiteGuid},
    {id::Velto, u"Velto", u"vire", u"velto", u"{F40C59A7-2E86-47D1-9B3F-C65A18E0D472}",
     "{5C83F1B6-0A9D-4E27-86C4-B92E7D05A318}"},
    {id::Marlo, u"Marlo", u"marlopc", u"marlo", u"{17B6D3E8-94C0-4F5A-A2D9-3E70C84B61F5}",
     "{D26E48A9-7F13-4C05-9AB7-60C3F5E1842D}"},
};

// Returns null for products with only a key.
const Product* Find(id product) {
    const auto* const found = std::ranges::find(kProducts, product, &Product::id);
    return found == std::end(kProducts) ? nullptr : found;
}

// For callers that need a table entry. Code that also handles products with only a key must test
// `Find` first, as `Install` and `Remove` do.
const Product& Get(id product) {
    Require(Find(product) != nullptr, "that product has no folder");
    return *Find(product);
}

winapi::Machine& Machine() {
    return winapi::Machine::Current();
}

// This key alone decides `IsInstalled`. It is separate from `ValuesKey`, so it also works for
// products without a table entry.
std::u16string WatchedKey(id product) {
    return PathIn(u"HKLM", KeyOf(product));
}

std::u16string ValuesKey(id product) {
    return PathIn(u"HKLM\\Software\\NorvaneLab", Get(product).name);
}

class SetupProductInfo final : public ISetupProductInfo {
public:
    explicit SetupProductInfo(id product) : product_(Get(product)) {}

    // There is no reference count: the export creates the object with `new`, and its one owner
    // ends it with a single `Release`.
    void Release() override { delete this; }

    std::uint32_t GetText(ProductInfoText index, char16_t* buffer, std::uint32_t capacity) override {
        return Answer(TextOf(index), buffer, capacity);
    }

    std::uint32_t ExpandString(const char16_t* name, char16_t* buffer, std::uint32_t capacity) override {
        const std::u16string_view text = name;
        // "%ProductType%" becomes the value ProductType. Text without both percent signs comes
        // back unchanged, and so does "%%", which has no name between them. A name without a value
        // makes `Answer` return 1.
        if (text.size() < 3 || !text.starts_with(u'%') || !text.ends_with(u'%'))
            return Answer(std::u16string(text), buffer, capacity);
        return Answer(Value(text.substr(1, text.size() - 2)), buffer, capacity);
    }

private:
    using Text = std::optional<std::u16string>;

    Text Value(std::u16string_view name) const { return GetProductValue(product_.id, name); }

    Text TextOf(ProductInfoText index) const {
        switch (index) {
            case ProductInfoText::Info5:
                return product_.name;
            case ProductInfoText::ProductType:
                return Value(u"ProductType");
            case ProductInfoText::ServiceName:
                return product_.service;
            case ProductInfoText::RegistryRoot:
                return std::u16string(tuva::text::Cast<tuva::string16_t>(product_.guid));
        }
        return std::nullopt;
    }

    // Returns 0 on success and 1 if there is no text or the buffer is too small; the buffer is
    // then untouched. `capacity` includes the terminating null: "hux" needs 4, because with 3 the
    // test 3 >= 3 fails the call.
    static std::uint32_t Answer(const Text& text, char16_t* buffer, std::uint32_t capacity) {
        if (!text || text->size() >= capacity) return 1;
        std::copy_n(text->c_str(), text->size() + 1, buffer);
        return 0;
    }

    const Product& product_;
};

// The product is a template parameter because the export must be a plain function pointer, and a
// lambda that captured the product couldn't convert to one.
template <id kProduct>
void AddProductInfoLibrary() {
    CreateSetupProductInfo3* const create = [](ISetupProductInfo** info) {
        *info = new SetupProductInfo(kProduct);
    };
    Machine().modules().AddForFile(PathIn(FolderOf(kProduct), kProductInfoLibrary),
                                   {{"CreateSetupProductInfo3", create}});
}

void InstallFiles(const Product& product) {
    std::vector<std::u16string_view> libraries{kProductInfoLibrary};
    // Only the suite has the remote libraries, whose exports `AddRemoteLibraries` registers for
    // the same folder. Without these files they couldn't be loaded.
    if (product.id == id::Hux)
        libraries.insert(libraries.end(),
                         {vesp::kRemoteLoaderLibrary, vesp::kRemoteServicesLibrary, vesp::kMetaInfoLibrary});
    const std::u16string folder = FolderOf(product.id);
    Machine().files().MakeFolder(folder);
    for (const std::u16string_view library : libraries)
        Machine().files().Write(PathIn(folder, library), winapi::MakeImageFile({.version = kVersion}));
}

}  // namespace

void AddProductInfoLibraries() {
    AddProductInfoLibrary<id::Hux>();
    AddProductInfoLibrary<id::Velto>();
    AddProductInfoLibrary<id::Marlo>();
}

void Install(World& world, id product) {
    Suite& suite = world.Get<Suite>();  // adds the libraries of Hux, Velto, and Marlo
    // Products with only a key skip all of this; `SetProductValue` and `SetProductVersion` would
    // fail for them in `Get`.
    if (const Product* const known = Find(product)) {
        InstallFiles(*known);
        SetProductValue(product, u"ProductType", known->type);
        SetProductValue(product, u"Localization", u"en-US");
        SetProductValue(product, u"IsVespAvailable", u"1");
        SetProductValue(product, u"InstallResult", u"0");
        // The same version as in the library files, so Windows Installer and the files agree.
        SetProductVersion(product, tuva::text::Cast<tuva::string16_t>(kVersion));
    }
    if (product == id::Hux) suite.Start();
    // The key comes last: once `IsInstalled` returns true, the files, the values and the suite's
    // service are already in place.
    Machine().registry().Create(WatchedKey(product));
}

void Remove(World& world, id product) {
    // The suite stops while its registration is still complete, so the product hears of the end
    // before the service disappears.
    if (product == id::Hux) {
        world.Get<Suite>().Stop();
        Machine().services().Remove(kSuiteService);
    }
    // The reverse of `Install`: the product counts as removed before its values and files go.
    Machine().registry().Delete(WatchedKey(product));
    const Product* const known = Find(product);
    // The rest needs a product code and a folder, which only products in the table have.
    if (!known) return;
    winapi::RemoveInstallerProduct(known->productCode);
    Machine().registry().Delete(ValuesKey(product));
    // The folder may already be gone; then there is nothing to remove, and this isn't a failure.
    if (const std::u16string folder = FolderOf(product); Machine().files().Exists(folder))
        Require(tuva::filesystem::RemoveAll(folder), "the product's folder can't be removed");
}

bool IsInstalled(id product) {
    return Machine().registry().Exists(WatchedKey(product));
}

std::u16string FolderOf(id product) {
    return PathIn(u"C:\\Program Files\\NorvaneLab", Get(product).name);
}

void SetProductValue(id product, std::u16string_view name, std::u16string_view value) {
    Machine().registry().SetText(ValuesKey(product), name, value);
}

std::optional<std::u16string> GetProductValue(id product, std::u16string_view name) {
    return Machine().registry().GetText(ValuesKey(product), name);
}

// `Install` registers the product with Windows Installer through this function too, so it needs no
// earlier entry.
void SetProductVersion(id product, std::u16string_view version) {
    winapi::AddInstallerProduct(
        {Get(product).productCode, UpgradeCodeOf(product), std::u16string(version), FolderOf(product)});
}

}  // namespace host::partner
