#include "bl/core/product_info.h"

#include <memory>

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/library.h"
#include "tuva/windows/registry.h"
#include "winapi/machine.h"

namespace product_info {
namespace {

using tuva::result_t;
using tuva::string16_t;

result_t GetOwnFolder(string16_t& folder) {
    string16_t file;
    const result_t result = tuva::windows::GetOwnFileName(file);
    if (Succeeded(result)) folder = tuva::filesystem::GetParentPath(file);
    return result;
}

// Returns only the name if the library isn't found, so that the system searches for it.
string16_t FindLibrary() {
    constexpr char16_t kName[] = u"product_info.dll";
    for (auto* const getFolder :
         {&GetOwnFolder, &tuva::filesystem::GetCurrentDirectory, &tuva::windows::GetDllDirectory}) {
        string16_t path;
        if (Failed(getFolder(path))) break;
        tuva::filesystem::PathAppend(path, kName);
        if (tuva::filesystem::IsExists(path) == tuva::sOk) return path;
    }
    return kName;
}

struct Holder {
    Holder() {
        if (Failed(tuva::windows::LoadModule(FindLibrary(), library))) return;
        GetProductVersionInfo2* fill;
        tuva::Check(tuva::windows::GetModuleSymbol(library.get(), "GetProductVersionInfo2", fill));
        tuva::Check(fill(&info));
    }
    ~Holder() {
        // The library was unloaded with its machine.
        if (machine != winapi::Machine::Generation()) library.Detach();
    }

    const std::uint64_t machine = winapi::Machine::Generation();
    tuva::windows::Module library;  // must outlive `info`, whose texts may belong to it
    ProductInfo info;
};

}  // namespace

const ProductInfo& GetProductInfo() {
    static winapi::PerProcess<std::shared_ptr<const Holder>> holder;
    return holder.Get([] { return std::make_shared<const Holder>(); })->info;
}

string16_t ProductInfo::GetProductEnvironmentRegistryPath() const {
    return productRegistryKey + u"\\environment";
}

string16_t ProductInfo::GetProductDataKeyPath() const {
    return productRegistryKey + u"\\data";
}

string16_t ProductInfo::ReadEnvironmentValue(std::u16string_view name) const {
    tuva::windows::RegKey key;
    string16_t value;
    if (Succeeded(key.OpenForRead(registryHive, GetProductEnvironmentRegistryPath())))
        tuva::windows::QueryRegistryValue(key.get(), name, value);
    return value;
}

std::uint32_t ProductInfo::GetUInt32(std::u16string_view name, std::uint32_t otherwise) const {
    const tuva::string16_t value = ReadEnvironmentValue(name);
    return value.empty() ? otherwise : tuva::text::LeadingNumber<std::uint32_t>(value);
}

bool ProductInfo::ExpandEnvironmentStrings(std::u16string_view text, string16_t& expanded) const {
    constexpr int kMostReferences = 14;  // more are taken for a circle of texts that refer to each other
    string16_t result(text);
    int references = 0;
    for (std::size_t begin = 0; (begin = result.find(u'%', begin)) != result.npos;) {
        const std::size_t end = result.find(u'%', begin + 1);
        if (end == result.npos) break;
        if (++references > kMostReferences) {
            result.clear();
            break;
        }
        string16_t value = ReadEnvironmentValue(result.substr(begin + 1, end - begin - 1));
        if (value.empty()) {
            string16_t reference = result.substr(begin, end + 1 - begin);
            if (tuva::ExpandEnvironmentReferences(reference) == tuva::sOk) value = std::move(reference);
        }
        // Keep one backslash at each joint. References in the inserted text are expanded, too.
        if (begin > 0 && result[begin - 1] == u'\\' && value.starts_with(u'\\')) value.erase(0, 1);
        if (end + 1 < result.size() && result[end + 1] == u'\\' && value.ends_with(u'\\')) value.pop_back();
        result.replace(begin, end + 1 - begin, value);
    }
    expanded = std::move(result);
    return references > 0;
}

string16_t ProductInfo::GetEnvironmentString(std::u16string_view text) const {
    string16_t expanded;
    return ExpandEnvironmentStrings(text, expanded) ? expanded : ReadEnvironmentValue(text);
}

string16_t ProductInfo::GetEnvironmentString(std::string_view text) const {
    return GetEnvironmentString(tuva::text::Cast<string16_t>(text));
}

}  // namespace product_info
