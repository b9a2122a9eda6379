/*
 * Decides whether a filter holds for the module's current parameters. The first name of a term's
 * path fetches a parameter through the cache, further names step into its fields, and the text
 * after "=" is compared with what is found. An empty variant stands for whatever can't be reached
 * and equals no text, so such terms are false rather than errors. Threads share the cache, whose
 * lock is released while the module is asked.
 */
#include "filters.h"

#include <charconv>

#include "tuva/text.h"

namespace host::ipm {
namespace {

using tuva::FieldType;
using tuva::variant_t;
using tuva::VariantType;

// Returns an empty variant if the field is missing, a list, or of a type that filters don't support.
variant_t FieldOf(const variant_t& value, std::string_view name) {
    const auto* const structure = value.Get<tuva::any_struct_t>();
    if (!structure || !*structure) return {};
    const auto fields = structure->descriptor()->fields;
    const auto field = std::ranges::find(fields, name, &tuva::SerObjFieldInfo::name);
    if (field == fields.end()) return {};

    void* address = static_cast<char*>(structure->get()) + field->offset;
    // For an optional field, item 0 is the value, and `GetItem` fails if there is none. Other
    // containers are lists, which no term can match.
    if (field->container &&
        (!(field->flags & tuva::kOptionalField) || Failed(field->container->GetItem(address, 0, &address))))
        return {};
    if (field->structure) return tuva::any_struct_t(tuva::anydescrptr_t{address, &field->structure()});
    if (FieldType{field->type} == FieldType::UInt32)
        return variant_t::FromAddress(address, VariantType::UInt32);
    if (FieldType{field->type} == FieldType::String8)
        return variant_t::FromAddress(address, VariantType::String8);
    return {};
}

bool Equals(const variant_t& value, std::string_view text) {
    if (const auto* const own = value.Get<tuva::string8_t>()) return *own == text;
    const auto* const own = value.Get<std::uint32_t>();
    std::uint32_t number = 0;
    // The number must fill the whole text: "1x" yields 1, but parsing stops at "x", so the term is
    // false.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return own && error == std::errc() && end == text.data() + text.size() && number == *own;
}

}  // namespace

bool Filters::Hold(std::string_view filter) {
    return filter.empty() || std::ranges::all_of(tuva::text::Split(filter, "&"),
                                                 [&](std::string_view term) { return HoldsTerm(term); });
}

bool Filters::HoldsTerm(std::string_view term) {
    const std::size_t sign = term.find('=');
    if (sign == term.npos) return false;
    const auto path = tuva::text::Split(term.substr(0, sign), ".");
    variant_t value = Value(path.front());
    for (const std::string_view field : std::span(path).subspan(1)) value = FieldOf(value, field);
    return Equals(value, term.substr(sign + 1));
}

variant_t Filters::Value(std::string_view name) {
    std::unique_lock lock(mutex_);
    if (const auto known = values_.find(name); known != values_.end()) return known->second;
    // If `Refresh` raises the count while the module is asked, the answer is returned but not
    // cached.
    const std::uint64_t refreshes = refreshes_;
    lock.unlock();

    variant_t value;
    const auto provider = tuva::TryGet<ipm_pdk::IFilteringParamsProvider>(locator_);
    if (!provider) return {};
    // A missing parameter is cached as an empty value, so it isn't requested for every filter.
    if (const tuva::result_t result = provider->GetParam(name, value);
        Failed(result) && result != tuva::eNotFound)
        return {};  // not cached, so the next filter tries again
    lock.lock();
    if (refreshes == refreshes_) values_.emplace(name, value);  // otherwise, the value may be outdated
    return value;
}

bool Filters::Refresh(std::string_view name) {
    std::unique_lock lock(mutex_);
    // Counts even if the name isn't cached, since another thread may be requesting it right now.
    ++refreshes_;
    const auto known = values_.find(name);
    if (known == values_.end()) return false;
    const variant_t old = std::move(values_.extract(known).mapped());
    lock.unlock();
    return Value(name) != old;
}

}  // namespace host::ipm
