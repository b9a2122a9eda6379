#include "bl/updater/ruvedor_base.h"

#include <mutex>

#include "bl/core/logic.h"
#include "bl/product/product_information.h"
#include "bl/updater/component_file.h"
#include "tuva/host/serialization.h"
#include "tuva/host/values_free_storage.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using namespace tuva;

constexpr std::u16string_view kPath = u"%Data%\\ruvedor.xms";
constexpr std::uint64_t kLargestDocument = 16 << 20;  // the parsed tree needs many times as much memory

void Require(result_t result, const char* step) {
    if (Failed(result)) throw CheckResultFailedException(result) << step;
}

InterfacePtr<IStorage> OpenDocument(IServiceLocator& locator, IIO& io) {
    std::uint64_t size = 0;
    Check(io.GetSize(size));
    if (size > kLargestDocument) throw CheckResultFailedException(eFileIsTooBig);

    InterfacePtr<IXmlStorageFactory2> documents;
    Require(GetInterfaceNoThrow(locator, documents), "Failed to get tuva::IXmlStorageFactory2");
    InterfacePtr<IStorage> document, adapter;
    Require(documents->CreateXmlStorageFromIO(&io, true, document), "CreateXmlStorageFromIO");
    InterfacePtr<IValuesFreeStorageAdapterFactory> adapters;
    Require(GetInterfaceNoThrow(locator, adapters), "Can not get IValuesFreeStorageAdapterFactory");
    Require(adapters->CreateValuesFreeStorageAdapter(document.get(), adapter),
            "Can not CreateValuesFreeStorageAdapter");
    return adapter;
}

class RuvedorBase final : public Logic<RuvedorBase, ManagedByHost, Requires<IProductInformationProvider>,
                                       Uses<IStorageSerializer2>,
                                       Publishes<IRuvedorBase, EventSource<IRuvedorBaseEventsSubscription>>> {
public:
    static constexpr ClassId kClassId{0x1C7BD530};
    static constexpr char kName[] = "RuvedorBase";
    using Logic::Logic;

    result_t GetData(RuvedorData& data) override {
        return Guarded([&] {
            std::call_once(loaded_, [this] { data_ = LoadRuvedorData(); });
            data = data_;
        });
    }

private:
    RuvedorData LoadRuvedorData() try {
        using namespace updatable_component;
        const ComponentFile file(*context().locator, kPath, {}, LoadMode::SqueezedFile);
        TUVA_TRACE(tracer(), 700) << "Load component data";
        const auto document = OpenDocument(*context().locator, *file.GetIO());
        any_struct_t data(DescriptorOf<RuvedorData>());
        Check(Get<IStorageSerializer2>().Deserialize(data, document.get()));
        return std::move(Cast<RuvedorData>(data));
    } catch (...) {
        TUVA_TRACE(tracer(), 300) << "Failed to load ruvedor base. Path = " << kPath;
        std::ignore = handle_current_exception(tracer());
        return {};
    }

    std::once_flag loaded_;
    RuvedorData data_;
};

}  // namespace

extern const LogicRegistryRecord kRuvedorBase = LogicRegistryRecord::Of<RuvedorBase>();

}  // namespace bl::updater
