/*
 * Lists the system certificate stores of Windows with their localized names. EnumerateSystemStores
 * has Windows call AddStore for the stores of three locations, and the caller's list travels
 * through as the last argument of the callback. For each new name AddStore opens the store
 * read-only to get its localized name.
 */
#include "bl/crypto/certificate_stores.h"

#include <algorithm>

#include "bl/core/package.h"
#include "winapi/certificates.h"

namespace bl::crypto {
namespace {

using namespace huxwend_common;
using namespace winapi;
using Stores = tuva::vector_t<SystemStoreInfo>;

// Returns an empty text if the store can't be opened or has no such property, so the store is
// still listed.
tuva::string16_t ReadLocalizedName(const void* name, DWORD location) {
    const DWORD flags = location | CERT_STORE_READONLY_FLAG | CERT_STORE_SET_LOCALIZED_NAME_FLAG;
    HCERTSTORE store = CertOpenStore(CERT_STORE_PROV_SYSTEM_W, 0, 0, flags, name);
    if (store == HCERTSTORE{}) return {};
    const auto close = [](HCERTSTORE* open) { CertCloseStore(*open, 0); };
    const std::unique_ptr<HCERTSTORE, decltype(close)> owner(&store);

    DWORD size = 0;
    // With a null buffer this only asks for the size in bytes.
    if (!CertGetStoreProperty(store, CERT_STORE_LOCALIZED_NAME_PROP_ID, nullptr, &size)) return {};
    // Rounds an odd number of bytes up: 10 bytes give 5 characters, and 11 give 6.
    tuva::string16_t text((size + 1) / sizeof(WCHAR), u'\0');
    if (!CertGetStoreProperty(store, CERT_STORE_LOCALIZED_NAME_PROP_ID, text.data(), &size)) return {};
    // Ends the text at its first zero, so the terminator counted in the size is not kept.
    return text.c_str();
}

// Windows calls this function, so it must not throw.
BOOL AddStore(const void* store, DWORD flags, void*, void*, void* list) {
    // With the relocate flag, store points to a structure and not to a name. FALSE ends the
    // enumeration of the location.
    if (!store || !list || (flags & CERT_SYSTEM_STORE_RELOCATE_FLAG)) return FALSE;
    return Succeeded(tuva::Guarded(tuva::ModuleTracer(), [&] {
        auto& stores = *static_cast<Stores*>(list);
        const tuva::string16_t name = static_cast<const WCHAR*>(store);
        // A name that occurs in several locations is kept once, with the localized name from the
        // first of them, so the order of locations below matters.
        if (std::ranges::find(stores, name, &SystemStoreInfo::name) == stores.end())
            stores.push_back({name, ReadLocalizedName(store, flags)});
    }));
}

class SystemCertificateStoreList final : public tuva::Implements<ISystemCertificateStores> {
public:
    static constexpr tuva::ClassId kClassId{0x5577D02A};

    explicit SystemCertificateStoreList(tuva::IServiceLocator&) {}

    tuva::result_t EnumerateSystemStores(Stores& stores) override {
        stores.clear();
        // If the enumeration of one location fails, the others still follow, and the result is
        // sOk.
        for (const DWORD location :
             {CERT_SYSTEM_STORE_LOCAL_MACHINE, CERT_SYSTEM_STORE_CURRENT_USER_GROUP_POLICY,
              CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE})
            CertEnumSystemStore(location, nullptr, &stores, &AddStore);
        return tuva::sOk;
    }
};

}  // namespace

using product_platform::ServiceObject;
extern const ServiceObject kSystemCertificateStoreList = ServiceObject::Of<SystemCertificateStoreList>();

}  // namespace bl::crypto
