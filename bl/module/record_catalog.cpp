/*
 * Indexes the record descriptors of all packages by id on construction and answers lookups from
 * that index. Both lookups share one search and report eNotFound for an unknown id. Nothing
 * changes the index later.
 */
#include "bl/module/record_catalog.h"

#include <map>

#include "bl/core/package.h"

namespace bl::module {
namespace {

using namespace product_platform;

class RecordCatalog final : public tuva::Implements<tuva::IMetaInfoProviderEx> {
public:
    static constexpr tuva::ClassId kClassId = kRecordCatalogClass;

    explicit RecordCatalog(tuva::IServiceLocator&) {
        // If two records share an id, emplace keeps the first one. The map holds plain pointers,
        // so each descriptor must outlive the catalog.
        for (const Package* package : AllPackages())
            for (const auto describe : package->records) records_.emplace(describe().id, &describe());
    }

    // An unknown id also sets the caller's pointer to null.
    tuva::result_t GetMetaInfo(tuva::SerId id, const tuva::SerObjDescriptor** descriptor) override {
        if (!descriptor) return tuva::eInvalidArgument;
        *descriptor = Find(id);
        return *descriptor ? tuva::sOk : tuva::eNotFound;
    }
    tuva::result_t GetTypeName(tuva::SerId id, tuva::string8_t& name) override {
        const auto* const descriptor = Find(id);
        return descriptor ? tuva::Guarded(nullptr, [&] { name = descriptor->name; }) : tuva::eNotFound;
    }

private:
    const tuva::SerObjDescriptor* Find(tuva::SerId id) const {
        const auto found = records_.find(id);
        return found == records_.end() ? nullptr : found->second;
    }

    std::map<tuva::SerId, const tuva::SerObjDescriptor*> records_;
};

}  // namespace

extern const ServiceObject kRecordCatalog = ServiceObject::Of<RecordCatalog>();

}  // namespace bl::module
