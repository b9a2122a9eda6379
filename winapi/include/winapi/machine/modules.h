#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/modules.h"

namespace winapi {

struct Export {
    template <class Result, class... Arguments>
    Export(std::string exportName, Result (*function)(Arguments...))
        : name(std::move(exportName)), address(reinterpret_cast<FARPROC>(function)) {}

    std::string name;  // an ordinal as "#12"
    FARPROC address;
};

// What an image file says of itself. Programs, libraries and packages are small text files in this form,
// so that copying, zipping and downloading keep them whole.
struct ImageFile {
    std::string version;  // "21.3.10.391", empty: no version resource
    WORD language = 0x0409;
    WORD codePage = 1200;
    std::map<std::string, std::string> values;  // version strings as "string.CompanyName", and others
};
std::string MakeImageFile(const ImageFile& image);
// False when the bytes are no image file.
bool ReadImageFile(std::string_view bytes, ImageFile& image);

struct ModuleStore;

class Modules {
public:
    explicit Modules(std::shared_ptr<ModuleStore> store);

    // Registers a library under a bare name or a path.
    void Add(std::u16string_view name, std::vector<Export> exports);
    // The exports of another program's library: it loads by its path only, while an image file is there.
    void AddForFile(std::u16string_view path, std::vector<Export> exports);
    // Takes one export away, of the system's libraries too.
    void RemoveExport(std::u16string_view name, std::string_view exportName);
    void ReplaceExport(std::u16string_view name, const Export& other);  // the one of its name
    // The library counts as loaded by somebody else.
    void SetLoaded(std::u16string_view name);
    int Loads(std::u16string_view name) const;
    bool IsLoaded(std::u16string_view name) const;
    // The module that every code address of this process belongs to.
    void SetSelf(std::u16string_view path);

    ModuleStore& store() { return *store_; }

private:
    std::shared_ptr<ModuleStore> store_;
};

}  // namespace winapi
