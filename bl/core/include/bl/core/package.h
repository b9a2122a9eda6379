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
    std::span<const tuva::InterfaceId> interfaces;  // the host finds it by these
    Object (*create)(tuva::IServiceLocator& locator);
    bool isShared = true;  // one object for all who ask

    template <class T>
    static constexpr ServiceObject Of(Object (*create)(tuva::IServiceLocator& locator) = &Create<T>) {
        return {T::kClassId, InterfacesOf(static_cast<const T*>(nullptr)), create};
    }
    // Of a function that answers the object's one interface.
    template <auto make>
    static constexpr ServiceObject MadeBy(tuva::ClassId clsid) {
        using I = typename std::invoke_result_t<decltype(make), tuva::IServiceLocator&>::element_type;
        return {clsid, kIds<I>, [](tuva::IServiceLocator& locator) -> Object { return make(locator); }};
    }
    constexpr ServiceObject ForEachCaller() const { return {clsid, interfaces, create, false}; }

    template <class T>
    static Object Create(tuva::IServiceLocator& locator) {
        auto object = tuva::Make<T>(locator);
        tuva::IObject* identity;  // the object may have several
        std::ignore = object->QueryInterface(tuva::IObject::kIid, reinterpret_cast<void**>(&identity));
        return Object::Adopt(identity);
    }

private:
    template <class... I>
    static constexpr std::array<tuva::InterfaceId, sizeof...(I)> kIds{I::kIid...};
    template <class... I>
    static constexpr std::span<const tuva::InterfaceId> InterfacesOf(const tuva::Implements<I...>*) {
        return kIds<I...>;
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
