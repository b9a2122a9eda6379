// What a folder brings into the module: its logics, the objects that the host makes by class id, and records.
//
//   // package.cpp of the folder "news"
//   namespace bl::news {
//   extern const LogicRegistryRecord kNewsNotifications, kNewsFilter;
//   constexpr const LogicRegistryRecord* kLogics[] = {&kNewsNotifications, &kNewsFilter};
//   extern const ServiceObject kNewsArchive;  // = ServiceObject::Of<NewsArchive>(), in its own source
//   const ServiceObject kObjects[] = {kNewsArchive};
//   extern const Package kPackage{.logics = kLogics, .objects = kObjects, .records = tuva::kRecords<Item>};
//   }
#pragma once

#include <span>

#include "bl/core/logic.h"
#include "ostrel/object.h"
#include "tuva/record_list.h"

namespace product_platform {

// A class with kClassId, made by Implements<...>, whose constructor takes the creating service locator.
struct ServiceObject {
    using Object = tuva::InterfacePtr<tuva::IObject>;

    tuva::ClassId clsid;
    Object (*create)(tuva::IServiceLocator& locator);

    template <class T>
    static constexpr ServiceObject Of() {
        return {T::kClassId, &Create<T>};
    }
    template <class T>
    static Object Create(tuva::IServiceLocator& locator) {
        auto object = tuva::Make<T>(locator);
        tuva::IObject* identity;  // the object may have several
        std::ignore = object->QueryInterface(tuva::IObject::kIid, reinterpret_cast<void**>(&identity));
        return Object::Adopt(identity);
    }
};

struct Package {
    std::span<const LogicRegistryRecord* const> logics = {};
    std::span<const ServiceObject> objects = {};
    tuva::RecordList records = {};  // that the host must be able to make from their ids
    std::span<const ost::ClassRegistration> classes = {};  // of the older framework
};

// All packages of the module. The module's own source defines it.
std::span<const Package* const> AllPackages();

}  // namespace product_platform
