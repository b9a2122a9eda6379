// The engine's items as logics get them.
#pragma once

#include <functional>

#include "internals.h"
#include "tuva/service_locator.h"

namespace bl::ipm {

// For the decorators. An item has no lock: they change it before anybody else sees it.
struct IInternalContent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x8D6A0B16};
    virtual tuva::result_t GetLocale(tuva::LocalePair& locale) = 0;
    virtual void SetContent(tuva::any_struct_t content) = 0;
    virtual tuva::result_t GetOriginalContent(tuva::InterfacePtr<ipm_pdk::IContent>& original) = 0;
};

using ContentPtr = tuva::InterfacePtr<::ipm::IContent>;

class ContentFactory {
public:
    explicit ContentFactory(tuva::IServiceLocator& locator);

    // Without a structure of its own, the item copies that of the original when it is first asked.
    ContentPtr MakeContent(tuva::InterfacePtr<ipm_pdk::IContent> original, const tuva::LocalePair& locale,
                           tuva::any_struct_t content = {}) const;
    ContentArrayPtr Wrap(const ipm_pdk::Contents& originals, const tuva::LocalePair& locale) const;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

ContentArrayPtr MakeContentArray(std::vector<ContentPtr> items);

// --- All of these throw

std::vector<ContentPtr> ItemsOf(::ipm::IContentArray& contents);
tuva::any_struct_t StructureOf(::ipm::IContent& item);
tuva::InterfacePtr<IInternalContent> InternalsOf(::ipm::IContent& item);

// The fields that every content begins with. The server chooses the type, so they are checked.
tuva::string8_t& ContentIdOf(const tuva::any_struct_t& content);
bool IsShowDisabled(const tuva::any_struct_t& content);

// Visits the plain values of a structure and of all that lies in it: structures, vectors, optional values.
// To answer false leaves out the rest of the structure that the value belongs to.
using FieldVisitor = std::function<bool(const tuva::SerObjFieldInfo& field, void* value)>;
void WalkFields(tuva::any_struct_t& structure, const FieldVisitor& visit);

inline bool IsSingle(const tuva::SerObjFieldInfo& field, tuva::FieldType type) {
    return !field.container && !field.structure && tuva::FieldType{field.type} == type;
}

// --- The engine's words for a request

// The table ContentTypeIdMap, in both directions. A type without a container stands for itself.
tuva::SerId ToEngineType(tuva::SerId requested);
tuva::SerId ToRequestedType(tuva::SerId engineType);

// "de-DE-1996" becomes "de-DE". What is no well-formed tag stays as it is.
tuva::string16_t ConvertLocale(const tuva::LocalePair& locale, tuva::ITracer* tracer);

}  // namespace bl::ipm
