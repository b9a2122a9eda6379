#include "site_lists.h"

#include "tuva/host/packed_io.h"
#include "tuva/host/storage.h"
#include "tuva/letter_case.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/token.h"

namespace bl::network {
namespace {

using namespace tuva;

InterfacePtr<IStorage> OpenConfigStorage(IServiceLocator& locator, std::u16string_view path) {
    const auto factory = Get<IXmlStorageFactory>(locator);
    InterfacePtr<IStorage> storage;
    if (text::EqualsIgnoreCase(filesystem::GetFileExtension(path), u"xms")) {
        InterfacePtr<IIO> unpacked;
        Check(Get<IPackedIOFactory>(locator)->OpenPackedFile(path, unpacked));
        Check(factory->CreateXmlStorageFromIO(unpacked.get(), true, storage));
    } else {
        Check(factory->CreateXmlStorageFromFile(path, true, storage));
    }
    return storage;
}

// Keeps the variable if the value is missing or has another type.
template <class T>
bool Read(IStorage& node, std::string_view name, T& variable) {
    auto value = variant_t::Ref(variable);
    return Succeeded(node.GetValue(name, value));
}

void ReadSiteList(IStorage& storage, std::string_view name, std::vector<Site>& sites) {
    InterfacePtr<IStorage> section, child;
    if (Failed(storage.GetNode(name, section))) return;
    for (std::uint32_t index = 0; Succeeded(section->GetNode(index, child)); ++index) {
        string8_t childName;
        Check(child->GetName(childName));
        Site site;
        if (childName != "site" || !Read(*child, "url", site.url)) continue;
        Read(*child, "weight", site.weight);
        Read(*child, "region", site.region);
        text::ToLowerInPlace(site.region);
        sites.push_back(std::move(site));
    }
}

}  // namespace

string16_t GetUpdateConfigPath(IEnvironment* environment) {
    string16_t path = GetDataFolder(environment);
    const string16_t config = GetEnvironmentString(environment, u"%UpdateConfig%");
    Check(!path.empty() && !config.empty());
    filesystem::PathAppend(path, config);
    return path;
}

std::vector<Site> ReadSites(IServiceLocator& locator, std::u16string_view path) {
    const windows::RevertToSelfScope asService;  // the caller may have no access to the file
    const auto storage = OpenConfigStorage(locator, path);
    std::vector<Site> sites;
    for (const char* list : {"secure_sites_list", "insecure_sites_list"}) ReadSiteList(*storage, list, sites);
    return sites;
}

}  // namespace bl::network
