/*
 * Wraps the engine's content items for clients and gives access to the structures inside them. An
 * item holds an engine original, a structure or both; a missing structure is copied from the
 * original on the first GetContent, and later calls return that copy or what SetContent put in its
 * place. Helpers reach fields by position through run-time descriptors. Check throws on failure
 * and Guarded turns that into a result code inside the wrapper's methods, whereas the free
 * functions let it through to their callers.
 */
#include "content.h"

#include "bl/ipm/containers.h"
#include "tuva/expect.h"
#include "tuva/text.h"

namespace bl::ipm {
namespace {

using tuva::any_struct_t;
using tuva::Check;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

// The id comes from the original when there is one, even after SetContent. An item without an
// original has no read state or cache folder and answers eNotInitialized for them.
class Content final : public tuva::Implements<IInternalContent, ::ipm::IContent> {
public:
    Content(InterfacePtr<tuva::ITracer> tracer, InterfacePtr<ipm_pdk::IContent> original,
            tuva::LocalePair locale, any_struct_t content)
        : tracer_(std::move(tracer)),
          m_originalContent(std::move(original)),
          locale_(std::move(locale)),
          content_(std::move(content)) {}

    result_t GetId(tuva::Guid& id) override {
        if (m_originalContent) return m_originalContent->GetId(id);
        if (!content_) return tuva::eNotInitialized;
        return tuva::Guarded(tracer(), [&] { Check(tuva::GuidFromString(ContentIdOf(content_), id)); });
    }

    // Returns the container's type for an item from a container.
    result_t GetSerId(tuva::SerId& type) override {
        if (!m_originalContent) return type = content_.GetSerId(), sOk;
        // SetContent may have replaced `content_` with a single item, so the type is taken from
        // the original's structure, which is fetched again for this.
        any_struct_t content;
        if (const result_t result = TUVA_TRY(tracer(), m_originalContent->GetContent(content));
            Failed(result))
            return result;
        if (!tuva::Expect(tracer(), static_cast<bool>(content), "content.IsValid()"))
            return tuva::eUnexpected;
        type = content.GetSerId();
        return sOk;
    }

    result_t GetReadState(std::uint32_t& state) override {
        return m_originalContent ? m_originalContent->GetReadState(state) : tuva::eNotInitialized;
    }

    result_t GetContent(any_struct_t& content) override {
        return tuva::Guarded(tracer(), [&] {
            // A copy that fails leaves `content_` empty, so the next call tries again.
            if (!content_) content_ = CopyOriginal();
            content = content_;
        });
    }

    result_t GetContentCacheFolder(tuva::string16_t& folder) override {
        return m_originalContent ? m_originalContent->GetContentCacheFolder(folder) : tuva::eNotInitialized;
    }

    // Returns 0 for default content and 1 for other content, but the failure's code when the state
    // can't be read, so a nonzero value alone doesn't prove that the content isn't default.
    std::uint32_t IsNotDefaultContent() override {
        auto state = ipm_pdk::ContentState::Default;
        const result_t result = tuva::Guarded(tracer(), [&] {
            InterfacePtr<ipm_pdk::IContentState> original;
            Check(Original().QueryInterface(ipm_pdk::IContentState::kIid, original.PutVoid()));
            Check(original->GetState(state));
        });
        return Failed(result) ? Code(result) : state != ipm_pdk::ContentState::Default;
    }

    result_t GetLocale(tuva::LocalePair& locale) override {
        return tuva::Guarded(tracer(), [&] { locale = locale_; });
    }
    void SetContent(any_struct_t content) override { content_ = std::move(content); }
    result_t GetOriginalContent(InterfacePtr<ipm_pdk::IContent>& original) override {
        return original = m_originalContent, sOk;
    }

private:
    tuva::ITracer* tracer() const { return tracer_.get(); }

    ipm_pdk::IContent& Original() const {
        Check(m_originalContent ? sOk : tuva::eNotInitialized);
        return *m_originalContent;
    }

    any_struct_t CopyOriginal() const {
        tuva::Guid id{};
        Check(Original().GetId(id));
        TUVA_TRACE(tracer(), 700) << "Initialize content, contentId: " << tuva::FormatGuid(id);
        any_struct_t content;
        Check(Original().GetContent(content));
        // ContentIdOf returns a reference into the structure, so the assignment below changes the
        // copy itself, and its readers then find the id that GetId reports.
        if (tuva::string8_t& contentId = ContentIdOf(content); contentId.empty()) {
            contentId = tuva::FormatGuid(id);
            TUVA_TRACE(tracer(), 700) << "Empty content id was replaced to: " << contentId;
        }
        return content;
    }

    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<ipm_pdk::IContent> m_originalContent;
    const tuva::LocalePair locale_;
    any_struct_t content_;
};

class ContentArray final : public tuva::Implements<::ipm::IContentArray> {
public:
    explicit ContentArray(std::vector<ContentPtr> items) : items_(std::move(items)) {}

    result_t GetItem(std::uint32_t index, ContentPtr& item) override {
        if (index >= items_.size()) return tuva::eOutOfRange;
        item = items_[index];
        return sOk;
    }
    result_t GetCount(std::uint32_t& count) override {
        return count = static_cast<std::uint32_t>(items_.size()), sOk;
    }
    bool HasContents() override { return !items_.empty(); }

private:
    const std::vector<ContentPtr> items_;
};

// Throws for an empty structure, a position past the end or a field of another type. T must be the
// C++ type that `type` stands for, as the cast can't check it. The reference points into the
// structure and is valid no longer than it.
template <class T>
T& FieldAt(const any_struct_t& content, std::size_t index, tuva::FieldType type) {
    Check(static_cast<bool>(content));
    const auto fields = content.descriptor()->fields;
    Check(index < fields.size() && IsSingle(fields[index], type) ? sOk : tuva::eInvalidType);
    return *reinterpret_cast<T*>(static_cast<char*>(content.get()) + fields[index].offset);
}

void Walk(void* structure, const tuva::SerObjDescriptor& descriptor, const FieldVisitor& visit);

// Returns false to end the structure that holds the field. A nested structure yields true even if
// `visit` ended it early: for fields a, {b, c}, d, a false at b skips c, but d is still visited.
bool WalkValue(const tuva::SerObjFieldInfo& field, void* value, const FieldVisitor& visit) {
    if (field.structure) {
        Walk(value, field.structure(), visit);
    } else if (tuva::FieldType{field.type} == tuva::FieldType::AnyStruct) {
        WalkFields(*static_cast<any_struct_t*>(value), visit);
    } else {
        return visit(field, value);
    }
    return true;
}

void Walk(void* structure, const tuva::SerObjDescriptor& descriptor, const FieldVisitor& visit) {
    for (const tuva::SerObjFieldInfo& field : descriptor.fields) {
        void* const member = static_cast<char*>(structure) + field.offset;
        // A plain field is treated as a container of one, with the member itself as its value. The
        // size is read once, so `visit` must not remove items from the container being walked.
        std::size_t count = 1;
        if (field.container) Check(field.container->GetSize(member, &count));
        for (std::size_t index = 0; index < count; ++index) {
            void* value = member;
            if (field.container) Check(field.container->GetItem(member, index, &value));
            if (!WalkValue(field, value, visit)) return;
        }
    }
}

// Pairs an item type with its container type. The table is searched in both directions and the
// first match wins, so no type may appear twice in a column.
constexpr std::pair<tuva::SerId, tuva::SerId> ContentTypeIdMap[] = {
    {::ipm::NewsItem::kSerId, ::ipm::NewsContainer::kSerId},
    {::ipm::UiPage::kSerId, ::ipm::UiPageContainer::kSerId},
};

// In `shape`, 'a' means a lowercase letter, 'A' an uppercase letter, and '0' a digit.
bool HasShape(std::string_view text, std::string_view shape) {
    // A shape letter is also the lowest character of its range, and the lengths must match: "Hant"
    // fits "Aaaa" and "419" fits "000", but "DEU" doesn't fit "AA".
    return std::ranges::equal(
        text, shape, [](char c, char kind) { return c >= kind && c < kind + (kind == '0' ? 10 : 26); });
}

// Shortens only tags such as "de-DE-1996" and "zh-Hant-TW-x1".
std::string_view WithoutVariant(std::string_view tag) {
    const auto parts = tuva::text::Split(tag, "-");
    // Tags of two parts, such as "en-US", return here. "zh-Hant-TW" has three and goes on, but its
    // middle part "Hant" then fails the region test, so the tag is kept.
    if (parts.size() != 3 && (parts.size() != 4 || !HasShape(parts[1], "Aaaa"))) return tag;
    const std::string_view region = parts[parts.size() - 2], variant = parts.back();
    const bool matches = HasShape(parts[0], "aa") && (HasShape(region, "AA") || HasShape(region, "000")) &&
                         !variant.empty() &&
                         variant.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789") == variant.npos;
    // The extra 1 is the hyphen: "de-DE-1996" keeps 10 - 4 - 1 = 5 characters, "de-DE". The result
    // is a view into `tag` and must not outlive its text.
    return matches ? tag.substr(0, tag.size() - variant.size() - 1) : tag;
}

}  // namespace

ContentFactory::ContentFactory(tuva::IServiceLocator& locator)
    : tracer_(tuva::MakeComponentTracer(locator, "ipm::Content")) {}

ContentPtr ContentFactory::MakeContent(InterfacePtr<ipm_pdk::IContent> original,
                                       const tuva::LocalePair& locale, any_struct_t content) const {
    return tuva::Make<Content>(tracer_, std::move(original), locale, std::move(content));
}

ContentArrayPtr ContentFactory::Wrap(const ipm_pdk::Contents& originals,
                                     const tuva::LocalePair& locale) const {
    std::vector<ContentPtr> items;
    items.reserve(originals.size());
    for (const auto& original : originals) items.push_back(MakeContent(original, locale));
    return MakeContentArray(std::move(items));
}

ContentArrayPtr MakeContentArray(std::vector<ContentPtr> items) {
    return tuva::Make<ContentArray>(std::move(items));
}

// Throws on the first item that can't be read, so the caller gets a full list or none.
std::vector<ContentPtr> ItemsOf(::ipm::IContentArray& contents) {
    std::uint32_t count = 0;
    Check(contents.GetCount(count));
    std::vector<ContentPtr> items(count);
    for (std::uint32_t index = 0; index < count; ++index) Check(contents.GetItem(index, items[index]));
    return items;
}

any_struct_t StructureOf(::ipm::IContent& item) {
    any_struct_t content;
    Check(item.GetContent(content));
    return content;
}

// Throws for an item whose class doesn't offer the internal interface.
InterfacePtr<IInternalContent> InternalsOf(::ipm::IContent& item) {
    InterfacePtr<IInternalContent> internals;
    Check(item.QueryInterface(IInternalContent::kIid, internals.PutVoid()));
    return internals;
}

// Relies on the id being the structure's first field. The reference is writable although `content`
// is const, which CopyOriginal uses to fill in an empty id.
tuva::string8_t& ContentIdOf(const any_struct_t& content) {
    return FieldAt<tuva::string8_t>(content, 0, tuva::FieldType::String8);
}

bool IsShowDisabled(const any_struct_t& content) {
    return FieldAt<bool>(content, 1, tuva::FieldType::Bool);
}

// An empty structure, including an empty nested one, is skipped without an error.
void WalkFields(any_struct_t& structure, const FieldVisitor& visit) {
    if (structure) Walk(structure.get(), *structure.descriptor(), visit);
}

tuva::SerId ToEngineType(tuva::SerId requested) {
    for (const auto& [item, container] : ContentTypeIdMap)
        if (item == requested) return container;
    return requested;
}

// Not an exact inverse of ToEngineType: NewsContainer passes that function unchanged, but comes
// back from here as NewsItem.
tuva::SerId ToRequestedType(tuva::SerId engineType) {
    for (const auto& [item, container] : ContentTypeIdMap)
        if (container == engineType) return item;
    return engineType;
}

tuva::string16_t ConvertLocale(const tuva::LocalePair& locale, tuva::ITracer* tracer) {
    const std::string_view converted = WithoutVariant(locale.tag);
    TUVA_TRACE(tracer, 700) << "Locale was: " << locale.tag << " became: " << converted;
    return tuva::text::Cast<tuva::string16_t>(converted);
}

}  // namespace bl::ipm
