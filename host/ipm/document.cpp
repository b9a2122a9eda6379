#include "document.h"

#include "tuva/host/ipm_sources.h"
#include "tuva/host/serialization.h"
#include "tuva/text.h"

namespace host::ipm {
namespace {

using tuva::Check;
using tuva::InterfacePtr;
using tuva::IStorage;
using tuva::result_t;
using tuva::sOk;

constexpr std::int64_t kLeastSeconds = 60;
// Callers get the time in 32-bit milliseconds.
constexpr std::int64_t kMostSeconds = std::numeric_limits<std::uint32_t>::max() / 1000;

class DownloadedContent final : public tuva::Implements<ipm_pdk::IContent, ipm_pdk::IContentState> {
public:
    DownloadedContent(tuva::Guid id, std::uint32_t readState, tuva::any_struct_t content,
                      tuva::string16_t folder)
        : id_(id), readState_(readState), content_(std::move(content)), folder_(std::move(folder)) {}

    result_t GetId(tuva::Guid& id) override { return id = id_, sOk; }
    result_t GetReadState(std::uint32_t& state) override { return state = readState_, sOk; }
    result_t GetContent(tuva::any_struct_t& content) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] { content = content_; });
    }
    result_t Reserved() override { return tuva::eNotImplemented; }
    result_t GetContentCacheFolder(tuva::string16_t& folder) override {
        return tuva::Guarded(tuva::ModuleTracer(), [&] { folder = folder_; });
    }
    result_t GetState(ipm_pdk::ContentState& state) override {
        return state = ipm_pdk::ContentState::Downloaded, sOk;
    }

private:
    const tuva::Guid id_;
    const std::uint32_t readState_;
    const tuva::any_struct_t content_;
    const tuva::string16_t folder_;
};

// Returns `otherwise` if the member is missing. Throws if it has the wrong type, because content with an
// ignored filter would apply to everyone.
template <class T>
T Member(IStorage& node, std::string_view name, T otherwise = {}) {
    InterfacePtr<IStorage> child;
    Check(Failed(node.GetNode(name, child)) ? sOk : tuva::eInvalidType);
    tuva::variant_t value = tuva::variant_t::Ref(otherwise);
    if (const result_t result = node.GetValue(name, value); result != tuva::eFileNotFound) Check(result);
    return otherwise;
}

InterfacePtr<IStorage> Child(IStorage& node, std::string_view name) {
    InterfacePtr<IStorage> child;
    Check(node.GetNode(name, child));
    return child;
}

tuva::SerId ReadType(tuva::IServiceLocator& locator, IStorage& content) {
    tuva::variant_t value;
    Check(content.GetValue("type", value));
    const auto* const text = value.Get<tuva::string16_t>();
    if (!text) return tuva::SerId{Member<std::uint32_t>(content, "type")};
    tuva::SerId type{};
    Check(tuva::Get<ipm_pdk::IContentVersionConverter>(locator)->ConvertToSerId(
        tuva::text::Utf16ToUtf8(*text), type));
    return type;
}

Document::Item ReadItem(tuva::IServiceLocator& locator, IStorage& node, const tuva::string16_t& cacheFolder) {
    tuva::Guid id{};
    Check(tuva::GuidFromString(Member<tuva::string8_t>(node, "id"), id));
    const auto typed = Child(node, "content");
    const tuva::SerId type = ReadType(locator, *typed);
    tuva::any_struct_t content(tuva::GetSerObjDescriptor(locator, type));
    Check(tuva::Get<tuva::IStorageSerializer2>(locator)->Deserialize(content, Child(*typed, "value").get()));
    return {type, Member<tuva::string16_t>(node, "locale"), Member<tuva::string8_t>(node, "filter"),
            tuva::Make<DownloadedContent>(id, Member<std::uint32_t>(node, "readState"), std::move(content),
                                          cacheFolder)};
}

}  // namespace

Document ReadDocument(const tuva::ObjectEnvironment& environment, std::string_view text,
                      const tuva::string16_t& cacheFolder) {
    InterfacePtr<IStorage> root;
    Check(tuva::Get<tuva::IJsonStorageFactory>(*environment.locator)
              ->OpenJsonStorage(tuva::CreateIOFromCopy(text).get(), /*readOnly=*/true, root));
    Document document;
    const auto seconds =
        Member<std::int64_t>(*root, "secondsTillNextRequest", document.tillNextRequest.count());
    document.tillNextRequest = std::chrono::seconds(std::clamp(seconds, kLeastSeconds, kMostSeconds));

    const auto items = Child(*root, "items");
    const auto list = items.As<tuva::IStorageList>();
    Check(list && list->IsList() == sOk ? sOk : tuva::eInvalidType);
    std::uint32_t count = 0;
    Check(items->GetNodesCount(count));
    for (std::uint32_t index = 0; index < count; ++index) {
        const result_t result = tuva::Guarded(nullptr, [&] {
            InterfacePtr<IStorage> node;
            Check(items->GetNode(index, node));
            document.items.push_back(ReadItem(*environment.locator, *node, cacheFolder));
        });
        if (Failed(result)) {
            TUVA_TRACE(environment.tracer.get(), 300)
                << "Item " << index << " can't be read, and is skipped: " << result;
        }
    }
    return document;
}

}  // namespace host::ipm
