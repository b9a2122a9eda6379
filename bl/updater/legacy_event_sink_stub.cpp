// Forwards events to subscribers, in place of the older framework's sink.
#include "bl/core/logic.h"
#include "bl/updater/legacy_events.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using tuva::result_t;

class LegacyEventSinkStub final
    : public Logic<LegacyEventSinkStub, Publishes<ILegacyEventSinkStub, ILegacyEventSinkStubTypedSubscription,
                                                  ILegacyEventSinkStubEventsSubscription>> {
public:
    static constexpr tuva::ClassId kClassId{0xA4421476};
    static constexpr char kName[] = "LegacyEventSinkStub";
    using Logic::Logic;

    result_t SendEvent(const LegacyEvent& event, const LegacyEventData& data) override {
        // Doesn't use Fire, because a subscriber's exception must reach the sender.
        subscribers_.ForEach([&](auto& subscriber) { std::ignore = subscriber.OnEvent(event, data); });

        LegacyEventView view;
        for (const auto typed = Snapshot(); const auto& [type, sink] : *typed) {
            if (type != data.id) continue;
            if (!view.structure.object) view = ViewOf(data);
            std::ignore = sink->OnEvent(event, view);
        }
        return tuva::sOk;
    }

    result_t Subscribe(ILegacyEventSinkStubEvents* sink) override { return subscribers_.Subscribe(sink); }
    result_t Unsubscribe(ILegacyEventSinkStubEvents* sink) override { return subscribers_.Unsubscribe(sink); }

    result_t Subscribe(tuva::SerId type, ILegacyTypedEventSink* sink) override {
        if (!sink) return tuva::eInvalidArgument;
        return ChangeTypedSinks([&](TypedSinks& sinks) {
            sinks.emplace_back(type, tuva::InterfacePtr(sink));
            return tuva::sOk;
        });
    }

    result_t Unsubscribe(ILegacyTypedEventSink* sink) override {
        return ChangeTypedSinks([&](TypedSinks& sinks) {
            const auto removed =
                std::erase_if(sinks, [&](auto& entry) { return entry.second.get() == sink; });
            return removed ? tuva::sOk : tuva::eNotFound;
        });
    }

private:
    using TypedSinks = std::vector<std::pair<tuva::SerId, tuva::InterfacePtr<ILegacyTypedEventSink>>>;

    std::shared_ptr<const TypedSinks> Snapshot() {
        std::scoped_lock lock(generalLock_);
        return typedSinks_;
    }

    template <class Change>
    result_t ChangeTypedSinks(Change change) {
        return Guarded([&] {
            std::shared_ptr<const TypedSinks> before;  // released with its sinks after unlocking
            std::scoped_lock lock(generalLock_);
            auto sinks = std::make_shared<TypedSinks>(*typedSinks_);
            const result_t result = change(*sinks);
            before = std::exchange(typedSinks_, std::move(sinks));
            return result;
        });
    }

    LegacyEventView ViewOf(const LegacyEventData& data) const {
        const tuva::SerObjDescriptor* descriptor = nullptr;
        if (!data.instance || Failed(metaInfo_->GetMetaInfo(data.id, &descriptor)) || !descriptor) return {};
        return {{data.instance, descriptor}, tuva::InterfacePtr(data.allocator)};
    }

    const tuva::InterfacePtr<tuva::IMetaInfoProvider> metaInfo_ =
        tuva::Get<tuva::IMetaInfoProvider>(*context().locator);
    tuva::PlainEventList<ILegacyEventSinkStubEvents> subscribers_;
    // Guarded by `generalLock_`. Replaced as a whole, never modified.
    std::shared_ptr<const TypedSinks> typedSinks_ = std::make_shared<const TypedSinks>();
};

}  // namespace

extern const LogicRegistryRecord kLegacyEventSinkStub = LogicRegistryRecord::Of<LegacyEventSinkStub>();

}  // namespace bl::updater
