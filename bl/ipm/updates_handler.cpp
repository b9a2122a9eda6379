// Sends the engine's content updates to subscribers, as decorated items.
#include <map>

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "content.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using ::ipm::IContentUpdatesEvents;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;

class SubscriptionProxy final : public tuva::Implements<ipm_pdk::IContentUpdatesSubscriber> {
public:
    SubscriptionProxy(tuva::IServiceLocator& locator, tuva::SerId type, tuva::LocalePair locale,
                      IContentUpdatesEvents* sink)
        : engineType(type),
          locale(std::move(locale)),
          sink(sink),
          environment_(locator, "ipm::SubscriptionProxy") {}

    result_t OnContentUpdated(const ipm_pdk::Contents& contents) override {
        if (!withdrawn) Notify(contents);
        return sOk;
    }

    void Notify(const ipm_pdk::Contents& contents) const {
        std::ignore = tuva::Guarded(tracer(), [&] {
            TUVA_TRACE(tracer(), 700)
                << "OnContentUpdated, contentTypeId " << InTrace(engineType) << ", size " << contents.size();
            contents.empty() ? NotifyOfNothing() : NotifyOfItems(contents);
        });
    }

    const tuva::SerId engineType;
    const tuva::LocalePair locale;
    const InterfacePtr<IContentUpdatesEvents> sink;
    // A transfer may end after the agreement was revoked. The sink must not receive its items.
    std::atomic<bool> withdrawn = false;

private:
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }

    void NotifyOfNothing() const {
        TUVA_TRACE(tracer(), 700) << "Notifying " << sink.get() << " about empty content";
        std::ignore = sink->OnContentUpdated(engineType, nullptr);
    }

    void NotifyOfItems(const ipm_pdk::Contents& contents) const {
        const auto provider = tuva::Get<IContentProvider>(*environment_.locator);
        ContentArrayPtr items = ContentFactory(*environment_.locator).Wrap(contents, locale);
        if (const result_t result = provider->DecorateContent(ToRequestedType(engineType), items);
            result != sOk) {
            TUVA_TRACE(tracer(), 300) << "Error while processing content, rc: " << result;
            return;
        }
        TUVA_TRACE(tracer(), 700) << "Notifying " << sink.get() << " about content";
        std::ignore = sink->OnContentUpdated(engineType, items.get());
    }

    const tuva::ObjectEnvironment environment_;
};

class ContentUpdatesEventsHandler final
    : public Logic<ContentUpdatesEventsHandler, Serves<IContentUpdatesEventsHandler, IContentStatusNotifier>,
                   CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x6C08739B};
    static constexpr char kName[] = "ContentUpdatesEventsHandler";
    using Logic::Logic;

    // Calls the engine under the lock, so that OnGoingToStop misses no subscription. The engine doesn't
    // notify subscribers from within that call.
    result_t Subscribe(tuva::SerId type, const tuva::LocalePair& locale,
                       IContentUpdatesEvents* sink) override {
        if (IsStopping()) return tuva::sFalse;
        return Guarded([&] {
            const tuva::string16_t tag = ConvertLocale(locale, tracer());
            const auto proxy =
                tuva::Make<SubscriptionProxy>(*context().locator, ToEngineType(type), locale, sink);
            TUVA_TRACE(tracer(), 700) << "Subscribe(" << InTrace(proxy->engineType) << "), locale: " << tag;

            std::scoped_lock lock(generalLock_);
            if (stopped_) return tuva::sFalse;
            if (!service_) service_ = tuva::Get<ipm_pdk::IContentUpdatesService>(*context().locator);
            proxy->withdrawn = withdrawn_;
            proxies_.push_back(proxy);
            tuva::Check(service_->SubscribeToContentUpdates(proxy->engineType, tag, proxy.get()));
            return sOk;
        });
    }

    result_t Unsubscribe(IContentUpdatesEvents* sink) override {
        return Guarded([&] {
            Proxies removed;  // released after unlocking, together with the sink
            std::scoped_lock lock(generalLock_);
            if (!service_) return tuva::sFalse;
            const auto isOfSink = [&](const auto& proxy) { return proxy->sink.get() == sink; };
            std::ranges::copy_if(proxies_, std::back_inserter(removed), isOfSink);
            std::erase_if(proxies_, isOfSink);
            for (const auto& proxy : removed)
                std::ignore = service_->UnsubscribeFromContentUpdates(proxy.get());
            return sOk;
        });
    }

    void NotifySubscribersAboutContentStatus(bool available) override {
        TUVA_TRACE(tracer(), 700) << "Notify subscribers about content status, is available: " << available;
        std::unique_lock lock(generalLock_);
        withdrawn_ = !available;
        const Proxies proxies = proxies_;
        for (const auto& proxy : proxies) proxy->withdrawn = withdrawn_;
        lock.unlock();

        if (available) return NotifyOfCurrentContent(proxies);
        for (const auto& proxy : proxies) proxy->Notify({});
    }

    result_t OnGoingToStop() override {
        std::unique_lock lock(generalLock_);
        stopped_ = true;
        const auto service = std::exchange(service_, nullptr);
        const Proxies proxies = std::exchange(proxies_, {});
        lock.unlock();
        return Guarded([&] {
            for (const auto& proxy : proxies)
                std::ignore = service->UnsubscribeFromContentUpdates(proxy.get());
        });
    }

    // After a failed start, OnGoingToStop isn't always called.
    void Shutdown() override { std::ignore = OnGoingToStop(); }

private:
    using Proxies = std::vector<InterfacePtr<SubscriptionProxy>>;

    // Requests each type from the engine once, unless that fails. So all its subscribers get the same locale.
    void NotifyOfCurrentContent(const Proxies& proxies) {
        const auto provider = tuva::Get<IContentProvider>(*context().locator);
        std::map<tuva::SerId, ipm_pdk::Contents> fetched;
        for (const auto& proxy : proxies) {
            if (!fetched.contains(proxy->engineType)) {
                ipm_pdk::Contents contents;
                if (provider->GetRawContent(proxy->engineType, proxy->locale, contents) != sOk) continue;
                fetched[proxy->engineType] = std::move(contents);
            }
            proxy->Notify(fetched[proxy->engineType]);
        }
    }

    InterfacePtr<ipm_pdk::IContentUpdatesService> service_;
    Proxies proxies_;
    bool withdrawn_ = false;
    bool stopped_ = false;
};

}  // namespace

extern const LogicRegistryRecord kContentUpdatesEventsHandler =
    LogicRegistryRecord::Of<ContentUpdatesEventsHandler>();

}  // namespace bl::ipm
