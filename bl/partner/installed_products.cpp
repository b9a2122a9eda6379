#include "installed_products.h"

#include "bl/core/product_info.h"
#include "bl/partner/installed_product.h"
#include "tuva/exception.h"
#include "tuva/host/storage.h"

namespace vx_product {
namespace {

using tuva::string16_t;
using tuva::trace::TraceStream;

TraceStream& Write(TraceStream& out, std::string_view name, std::uint32_t value) {
    return out << name << " (" << tuva::trace::WriteHex64{value} << ")";
}

// Returns an empty text if there is none yet.
string16_t GetInstallResult(id product, tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop) {
    constexpr std::string_view kResult = "%InstallResult%";
    if (product == id::Vesp) return product_info::GetProductInfo().GetEnvironmentString(kResult);
    // A product that can't be queried yet must not block the detection of others.
    string16_t result;
    std::ignore = tuva::Guarded(tracer, [&] {
        const auto installed = product_platform::MakeInstalledProductInfoProvider(tracer, stop);
        installed->SetProduct(product, true);
        result = installed->ExpandEnvironmentString(kResult);
    });
    return result;
}

}  // namespace

TraceStream& operator<<(TraceStream& out, id product) {
    const auto number = static_cast<std::uint32_t>(product);
    return Write(out, number < kProducts.size() ? kProducts[number].name : "Unknown", number);
}

TraceStream& operator<<(TraceStream& out, InstallState state) {
    return Write(out, NameOf(state), static_cast<std::uint32_t>(state));
}

std::size_t IndexOf(id product) {
    const auto index = static_cast<std::size_t>(product);
    if (index >= kProducts.size()) throw tuva::InvalidArgumentException() << "Invalid product id: " << index;
    return index;
}

string16_t GetKeyPath(id product, tuva::ITracer* tracer) {
    if (product == id::Wend) {
        TUVA_TRACE(tracer, 800) << "vx_product::id::Wend not supported yet";
        return {};
    }
    return string16_t(KeyOf(product));
}

bool IsRegistered(id product, tuva::IServiceLocator& locator, tuva::ITracer* tracer) {
    string16_t path = GetKeyPath(product, tracer);
    if (path.empty()) return false;
    path.insert(0, u"HKEY_LOCAL_MACHINE\\");
    tuva::InterfacePtr<tuva::IStorage> key;
    const tuva::result_t result = tuva::Get<tuva::IRegistryPathAccess>(locator)->OpenKey(path, key);
    if (result == tuva::eNotFound || result == tuva::ePathNotFound) return false;
    if (Failed(result)) throw tuva::ResultCodeException(result, u"Failed to open registry key " + path);
    return true;
}

bool IsInstallationFinished(id product, tuva::ITracer* tracer, const tuva::windows::WaitableHandle& stop) {
    if (product == id::Tarq2 || product == id::Mirl1) return true;  // being registered is enough
    const string16_t result = GetInstallResult(product, tracer, stop);
    if (result.empty()) return false;
    TUVA_TRACE(tracer, 700) << "Product " << product << " installation result code: " << result;
    return result == u"0";
}

}  // namespace vx_product
