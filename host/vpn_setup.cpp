/*
 * Reads a `VpnSetup` from a JSON file. The steps share one result, and each runs only if the
 * previous ones succeeded. A missing file or folder leaves the setup as it is, while other
 * failures throw an error with the path and the reason.
 */
#include "host/vpn_setup.h"

#include "files.h"
#include "tuva/io.h"
#include "tuva/serialization.h"
#include "tuva/service_locator.h"
#include "tuva/text.h"

namespace host {

using namespace tuva;

void ReadVpnSetup(IServiceLocator& locator, const string16_t& path, VpnSetup& setup) {
    string8_t json;
    result_t result = LoadFile(path, json);
    if (result == eFileNotFound || result == ePathNotFound) return;

    InterfacePtr<IStorage> storage;
    any_struct_t read(setup);
    if (Succeeded(result))
        result =
            Get<IJsonStorageFactory>(locator)->OpenJsonStorage(CreateIOFromCopy(json).get(), true, storage);
    if (Succeeded(result)) result = Get<IStorageSerializer2>(locator)->Deserialize(read, storage.get());
    if (Failed(result))
        throw std::runtime_error(std::string(text::Utf16ToUtf8(path)) +
                                 " can't be read: " + std::string(GetResultCodeText(result)));
    // Assigned after the checks, so a failed read leaves `setup` unchanged.
    setup = Cast<VpnSetup>(read);
}

}  // namespace host
