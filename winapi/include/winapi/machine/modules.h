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

    std::string name;  // ordinals are written as "#12"
    FARPROC address;
};

// The content of an image file. Programs, libraries and packages are small text files in this format, so that
// they survive copying, zipping and downloading.
struct ImageFile {
    std::string version;  // such as "21.3.10.391"; empty: no version resource
    WORD language = 0x0409;
    WORD codePage = 1200;
    std::map<std::string, std::string> values;  // version strings, such as "string.CompanyName", and others
};
std::string MakeImageFile(const ImageFile& image);
// Returns false if the bytes aren't an image file.
bool ReadImageFile(std::string_view bytes, ImageFile& image);

struct ModuleStore;

class Modules {
public:
    explicit Modules(std::shared_ptr<ModuleStore> store);

    // Registers a library under a bare name or a path.
    void Add(std::u16string_view name, std::vector<Export> exports);
    // Sets the exports of another program's library, which loads only by path and only if its image file
    // exists.
    void AddForFile(std::u16string_view path, std::vector<Export> exports);
    // Also works for system libraries.
    void RemoveExport(std::u16string_view name, std::string_view exportName);
    // Replaces the export with the same name.
    void ReplaceExport(std::u16string_view name, const Export& other);
    // Marks the library as loaded by other code.
    void SetLoaded(std::u16string_view name);
    int Loads(std::u16string_view name) const;
    bool IsLoaded(std::u16string_view name) const;
    // Sets the module that all code addresses of this process belong to.
    void SetSelf(std::u16string_view path);

    ModuleStore& store() { return *store_; }

private:
    std::shared_ptr<ModuleStore> store_;
};

}  // namespace winapi
