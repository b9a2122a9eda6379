// Wraps the engine's content items for logics.
#pragma once

#include <functional>

#include "internals.h"
#include "tuva/service_locator.h"

namespace bl::ipm {

// Lets decorators change an item. Items have no lock, so change them before logics receive them.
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

    // If `content` is empty, the item copies the original's structure on first use.
    ContentPtr MakeContent(tuva::InterfacePtr<ipm_pdk::IContent> original, const tuva::LocalePair& locale,
                           tuva::any_struct_t content = {}) const;
    ContentArrayPtr Wrap(const ipm_pdk::Contents& originals, const tuva::LocalePair& locale) const;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

ContentArrayPtr MakeContentArray(std::vector<ContentPtr> items);

// --- These functions throw on failure

std::vector<ContentPtr> ItemsOf(::ipm::IContentArray& contents);
tuva::any_struct_t StructureOf(::ipm::IContent& item);
tuva::InterfacePtr<IInternalContent> InternalsOf(::ipm::IContent& item);

// Return the first two fields of a content structure. The server chooses it, so their types are checked.
tuva::string8_t& ContentIdOf(const tuva::any_struct_t& content);
bool IsShowDisabled(const tuva::any_struct_t& content);

// Visits all plain values of a structure, including those in nested structures, vectors, and optional values.
// If the visitor returns false, the rest of the value's structure is skipped.
using FieldVisitor = std::function<bool(const tuva::SerObjFieldInfo& field, void* value)>;
void WalkFields(tuva::any_struct_t& structure, const FieldVisitor& visit);

inline bool IsSingle(const tuva::SerObjFieldInfo& field, tuva::FieldType type) {
    return !field.container && !field.structure && tuva::FieldType{field.type} == type;
}

// --- Types and locales for the engine

// Convert between the types of items and their containers. Other types stay the same.
tuva::SerId ToEngineType(tuva::SerId requested);
tuva::SerId ToRequestedType(tuva::SerId engineType);

// Removes the variant: "de-DE-1996" becomes "de-DE". Other tags stay the same.
tuva::string16_t ConvertLocale(const tuva::LocalePair& locale, tuva::ITracer* tracer);

}  // namespace bl::ipm
