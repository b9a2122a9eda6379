/*
 * Lists and opens the files of a folder for reading. ResolvePath() builds a path below the folder
 * that an environment variable names, and OpenStorage() wraps an existing path in a Folder. Names
 * go through Below(), whose exceptions Guarded() turns into result codes.
 */
#include "host/framework/bases_storage.h"

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/directory.h"
#include "tuva/windows/environment.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"

namespace host {

using namespace tuva;
using namespace tuva::filesystem;

namespace {

// Returns the folder itself if `name` is empty. Throws if `name` could lead elsewhere.
string16_t Below(std::u16string_view folder, std::u16string_view name) {
    // A separator or a colon could make the name a path of its own, as in "..\x" or "C:x". A name
    // of dots alone contains neither, so IsDots() looks for it.
    if (name.find_first_of(u"\\/:") != name.npos || IsDots(name)) throw InvalidArgumentException();
    return JoinPath(folder, name);
}

class Folder final : public Implements<IItemStorage> {
public:
    explicit Folder(std::u16string_view path) : path_(path) {}

    result_t GetItems(std::u16string_view directory, vector_t<string16_t>& names) override {
        return Guarded(nullptr, [&] {
            vector_t<string16_t> files;
            FindHandle search;
            result_t step = search.FindFirst(Below(path_, directory));
            for (; step == sOk; step = search.FindNext())
                if (search.IsFile()) files.push_back(search.GetFileName());
            // A search that broke off throws here, so `names` is replaced only by a complete list.
            Check(step);
            names = std::move(files);
        });
    }

    result_t OpenItem(std::u16string_view name, InterfacePtr<IIO>& item) override {
        item.reset();
        // Below() would return the folder itself for an empty name, and that is not an item.
        if (name.empty()) return eInvalidArgument;
        return Guarded(nullptr, [&] {
            return File::Open(Below(path_, name), kRead | kShareRead, Disposition::OpenExisting, item);
        });
    }

private:
    const string16_t path_;
};

}  // namespace

result_t BasesStorages::ResolvePath(std::u16string_view name, string16_t& path) {
    return Guarded(nullptr, [&] {
        const string16_t bases = GetEnvironmentString(environment_.get(), u"%Bases%");
        if (bases.empty()) return eNotFound;
        path = Below(bases, name);
        return sOk;
    });
}

result_t BasesStorages::OpenStorage(std::u16string_view path, InterfacePtr<IItemStorage>& storage) {
    storage.reset();
    return Guarded(nullptr, [&] {
        const result_t exists = IsExists(path);
        // A missing path gives a success code other than sOk. It has to become a failure, or the
        // caller would expect a storage that was never made.
        if (exists != sOk) return Failed(exists) ? exists : ePathNotFound;
        storage = Make<Folder>(path);
        return sOk;
    });
}

}  // namespace host
