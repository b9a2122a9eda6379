#include "bl/updater/component_file.h"

#include "tuva/host/bases_storage.h"
#include "tuva/host/environment.h"
#include "tuva/host/packed_io.h"
#include "tuva/windows/filesystem.h"

namespace product_platform::updatable_component {
namespace {

using namespace tuva;

class BaseFileLoader {
public:
    explicit BaseFileLoader(IServiceLocator& locator) : locator_(locator), tracer_(Get<ITracer>(locator)) {}

    InterfacePtr<IIO> Open(std::u16string_view name, std::u16string_view storageName, LoadMode mode) const {
        switch (mode) {
            case LoadMode::BasesStorage:
                return OpenFileFromStorage(*OpenBasesStorage(storageName), name);
            case LoadMode::FileSystemStorage:
                return OpenFileFromStorage(*OpenFileSystemStorage(), name);
            case LoadMode::SqueezedFile:
                return OpenSqueezedFile(name);
        }
        throw InvalidArgumentException();
    }

private:
    static constexpr char kScope[] = "product_platform::updatable_component::BaseFileLoader::";

    string16_t Expand(std::u16string_view text) const {
        string16_t expanded;
        Check(Get<IEnvironment>(locator_)->ExpandEnvironmentVars(text, expanded));
        return expanded;
    }

    InterfacePtr<IIO> OpenSqueezedFile(std::u16string_view name) const {
        if (name.empty()) throw CheckResultFailedException(eUnexpected) << "Base file path is empty";
        const string16_t path = Expand(name);
        if (filesystem::IsExists(path) != sOk)
            throw CheckResultFailedException(eNotFound) << "Base file " << path << " not found";

        InterfacePtr<IPackedIOFactory> factory;
        if (const result_t result = GetInterfaceNoThrow(locator_, factory); Failed(result))
            throw CheckResultFailedException(result) << "Can't get IPackedIOFactory";
        InterfacePtr<IIO> io;
        if (const result_t result = factory->OpenPackedFile(path, io); Failed(result))
            throw CheckResultFailedException(result) << "Can't unsqueeze base file " << path;
        return io;
    }

    InterfacePtr<IItemStorage> OpenBasesStorage(std::u16string_view storageName) const {
        string16_t path;
        Check(Get<IPathResolver>(locator_)->ResolvePath(storageName, path));
        InterfacePtr<IItemStorage> storage;
        Check(Get<IBasesStorageFactory>(locator_)->OpenStorage(path, storage));
        return storage;
    }

    InterfacePtr<IItemStorage> OpenFileSystemStorage() const {
        const auto factory = Get<IFileSystemStorageFactory>(locator_);
        const string16_t path = Expand(u"%Data%");
        InterfacePtr<IItemStorage> storage;
        Check(factory->OpenStorage(path, storage));
        TUVA_TRACE(tracer_.get(), 700)
            << kScope << "OpenFileSystemStorage Create fs data storage. Storage path: " << path;
        return storage;
    }

    InterfacePtr<IIO> OpenFileFromStorage(IItemStorage& storage, std::u16string_view name) const {
        TUVA_TRACE(tracer_.get(), 700) << kScope << "OpenFileFromStorage directory = , filename = " << name;
        const InterfacePtr<IIO> packed = OpenItem(storage, name);
        InterfacePtr<IIO> io;
        Check(Get<IPackedIOFactory>(locator_)->Unpack(packed.get(), io));
        TUVA_TRACE(tracer_.get(), 700) << "Unpack is ended for item " << name;
        return io;
    }

    InterfacePtr<IIO> OpenItem(IItemStorage& storage, std::u16string_view name) const {
        vector_t<string16_t> items;
        Check(storage.GetItems({}, items));
        TUVA_TRACE(tracer_.get(), 700) << " GetItems: found " << items.size() << " items";
        for (const std::u16string_view item : items) {
            TUVA_TRACE(tracer_.get(), 700) << "Item: " << item;
            if (item != name) continue;
            TUVA_TRACE(tracer_.get(), 700) << " Start reading for item: " << name;
            InterfacePtr<IIO> io;
            Check(storage.OpenItem(name, io));
            TUVA_TRACE(tracer_.get(), 700) << " Read is ended for item: " << name;
            return io;
        }
        throw CheckFailedException() << "The storage has no item " << name;
    }

    IServiceLocator& locator_;
    const InterfacePtr<ITracer> tracer_;
};

}  // namespace

ComponentFile::ComponentFile(IServiceLocator& locator, std::u16string_view name,
                             std::u16string_view storageName, LoadMode mode)
    : io_(BaseFileLoader(locator).Open(name, storageName, mode)) {}

}  // namespace product_platform::updatable_component
