#include "decorators.h"

#include "bl/ipm/containers.h"

namespace bl::ipm {
namespace {

using statistics::IpmStatisticAction;
using tuva::any_struct_t;
using tuva::Check;

// Copies the engine's read state to the `isRead` fields of an item.
class ContentStateDecorator final : public ContentDecorator {
public:
    explicit ContentStateDecorator(tuva::IServiceLocator& locator)
        : ContentDecorator(locator, "ContentStateDecorator", nullptr) {}

private:
    void Apply(tuva::SerId, ContentArrayPtr& contents) const override {
        for (const ContentPtr& item : ItemsOf(*contents))
            std::ignore = tuva::Guarded(tracer(), [&] { SetReadState(*item); });
    }

    void SetReadState(::ipm::IContent& item) const {
        any_struct_t content = StructureOf(item);
        std::uint32_t state = 0;
        Check(item.GetReadState(state));
        WalkFields(content, [&, read = state == 1](const tuva::SerObjFieldInfo& field, void* value) {
            if (!IsSingle(field, tuva::FieldType::Bool) || field.name != std::string_view("isRead"))
                return true;
            const bool old = std::exchange(*static_cast<bool*>(value), read);
            TUVA_TRACE(tracer(), 700) << "State was changed from " << old << " to " << read;
            return false;
        });
        InternalsOf(item)->SetContent(std::move(content));
    }
};

// Replaces containers with their items, or keeps them on failure.
class EliminateContainerDecorator final : public ContentDecorator {
public:
    EliminateContainerDecorator(tuva::IServiceLocator& locator, Next next)
        : ContentDecorator(locator, "EliminateContainerDecorator", std::move(next)), factory_(locator) {}

private:
    void Apply(tuva::SerId type, ContentArrayPtr& contents) const override {
        const tuva::SerId containerType = ToEngineType(type);
        if (containerType == type) return;
        std::ignore = tuva::Guarded(tracer(), [&] {
            contents = containerType == ::ipm::NewsContainer::kSerId
                           ? Split<::ipm::NewsContainer>(contents)
                           : Split<::ipm::UiPageContainer>(contents);
        });
    }

    template <class Container>
    ContentArrayPtr Split(const ContentArrayPtr& contents) const {
        std::vector<ContentPtr> items;
        for (const ContentPtr& content : ItemsOf(*contents)) {
            const any_struct_t structure = StructureOf(*content);
            const auto* const container = structure.As<Container>();
            if (!container) continue;
            const auto internals = InternalsOf(*content);
            tuva::InterfacePtr<ipm_pdk::IContent> original;
            tuva::LocalePair locale;
            Check(internals->GetOriginalContent(original));
            Check(internals->GetLocale(locale));
            for (const auto& item : container->items) {
                items.push_back(factory_.MakeContent(original, locale, any_struct_t(item)));
                TUVA_TRACE(tracer(), 700) << "Item " << item.contentId << " was extracted from container";
            }
        }
        return MakeContentArray(std::move(items));
    }

    const ContentFactory factory_;
};

// Removes unreadable items, and those with `disableShow`.
class DisableShowContentDecorator final : public ContentDecorator {
public:
    DisableShowContentDecorator(tuva::IServiceLocator& locator, statistics::IIpmStatisticsSender& statistics,
                                Next next)
        : ContentDecorator(locator, "DisableShowContentDecorator", std::move(next)),
          statistics_(statistics) {}

private:
    void Apply(tuva::SerId, ContentArrayPtr& contents) const override {
        std::vector<ContentPtr> items = ItemsOf(*contents);
        const auto isDropped = [&](const ContentPtr& item) {
            return tuva::Guarded(tracer(), [&] { return Admit(*item) ? tuva::sOk : tuva::sFalse; }) !=
                   tuva::sOk;
        };
        if (std::erase_if(items, isDropped) > 0) contents = MakeContentArray(std::move(items));
    }

    bool Admit(::ipm::IContent& item) const {
        const any_struct_t content = StructureOf(item);
        std::ignore = statistics_.SendForContent(IpmStatisticAction::ContentReady, content.view());
        if (!IsShowDisabled(content)) return true;
        TUVA_TRACE(tracer(), 700) << "Content " << ContentIdOf(content) << " was disabled for show";
        std::ignore = statistics_.SendForContent(IpmStatisticAction::DisableShowContent, content.view());
        return false;
    }

    statistics::IIpmStatisticsSender& statistics_;
};

}  // namespace

ContentDecorator::ContentDecorator(tuva::IServiceLocator& locator, std::string_view name, Next next)
    : tracer_(tuva::MakeComponentTracer(locator, name)), next_(std::move(next)) {}

tuva::result_t ContentDecorator::Decorate(tuva::SerId type, ContentArrayPtr& contents) const {
    if (const tuva::result_t result = next_ ? next_->Decorate(type, contents) : tuva::sOk;
        result != tuva::sOk)
        return tuva::TraceFailure(tracer(), result, "((tuva::sOk) == _result)");
    return tuva::Guarded(tracer(), [&] { Apply(type, contents); });
}

ContentDecorator::Next MakeDecoratorChain(tuva::IServiceLocator& locator,
                                          statistics::IIpmStatisticsSender& statistics) {
    ContentDecorator::Next chain = std::make_unique<ContentStateDecorator>(locator);
    chain = MakeExpandContentResourcesDecorator(locator, std::move(chain));
    chain = std::make_unique<EliminateContainerDecorator>(locator, std::move(chain));
    return std::make_unique<DisableShowContentDecorator>(locator, statistics, std::move(chain));
}

}  // namespace bl::ipm
