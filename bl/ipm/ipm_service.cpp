// The content service for logics. Fills in the locale, and forwards each request.
#include "async_requests.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/product/product_locale.h"
#include "tuva/expect.h"

namespace bl::ipm {
namespace {

using namespace product_platform;
using namespace ::ipm;
using tuva::InterfacePtr;
using tuva::LocalePair;
using tuva::result_t;
using tuva::SerId;
using tuva::sOk;

// Gives logics one entry point for content they want immediately, later or by subscription. Calls
// from logics pass through Serve, which turns them away once stopping has begun, and Resolve
// settles the locale before a request goes to the content provider, the updates handler or
// requests_. Asynchronous requests live in requests_, which also receives the controller's status
// changes. The product locale is shared between calls and the localization event under
// generalLock_.
class IpmService final
    : public Logic<IpmService, ManagedByHost, Requires<IContentUpdatesEventsHandler, IContentProvider>,
                   Uses<tuva::IIpmLocaleCustomizer>, Publishes<IIpmService>,
                   Follows<IIpmServerRequestControllerEvents>,
                   CreatedBy<ILocalizationChangedEvent, IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x752EC0A1};
    static constexpr char kName[] = "IpmService";

    explicit IpmService(Context own) : Logic(std::move(own)), requests_(*context().locator) {
        // Requests with a null locale fall back to this value, so it must be filled before the
        // first call is served.
        tuva::Check(tuva::LocaleProvider(*context().locator).GetLocale(locale_));
    }

    result_t GetCustomizableContent(SerId type, const LocalePair* locale,
                                    ContentArrayPtr& contents) override {
        return Serve([&] {
            TUVA_TRACE(tracer(), 700) << "GetCustomizableContent(" << InTrace(type) << ")"
                                      << (locale ? ", for locale: " + locale->tag : "");
            // The provider writes to a local pointer, so the caller's `contents` stays untouched
            // unless the result is sOk. If the provider returns 1 because no item is left, the
            // caller keeps what it had.
            ContentArrayPtr found;
            const result_t result = Get<IContentProvider>().GetContent(type, Resolve(locale), found);
            TUVA_TRACE(tracer(), 700) << "GetCustomizableContent(" << InTrace(type) << "), rc: " << result;
            if (result == sOk) contents = std::move(found);
            return result;
        });
    }

    result_t GetCustomizableContentAsync(SerId type, const LocalePair* locale,
                                         IContentAsyncCallback* callback,
                                         InterfacePtr<ICancellableRequest>* request) override {
        return Serve([&] { return GetContentAsync(type, locale, callback, request, /*updated=*/false); });
    }

    result_t GetUpdatedCustomizableContentAsync(SerId type, const LocalePair* locale,
                                                IContentAsyncCallback* callback,
                                                InterfacePtr<ICancellableRequest>* request) override {
        return Serve([&] { return GetContentAsync(type, locale, callback, request, /*updated=*/true); });
    }

    result_t SubscribeToContentUpdates(SerId type, const LocalePair* locale,
                                       IContentUpdatesEvents* sink) override {
        return Serve([&] {
            if (!IsGiven(sink)) return tuva::eInvalidArgument;
            TUVA_TRACE(tracer(), 700)
                << "SubscribeToContentUpdates: " << InTrace(type) << ", callback: " << sink;
            const result_t result =
                Get<IContentUpdatesEventsHandler>().Subscribe(type, Resolve(locale), sink);
            TUVA_TRACE(tracer(), 700) << "SubscribeToContentUpdates: " << InTrace(type) << ", rc: " << result;
            return sOk;
        });
    }

    result_t UnsubscribeFromContentUpdates(IContentUpdatesEvents* sink) override {
        return Serve([&] {
            if (!IsGiven(sink)) return tuva::eInvalidArgument;
            TUVA_TRACE(tracer(), 700) << "UnsubscribeFromContentUpdates: " << sink;
            return Get<IContentUpdatesEventsHandler>().Unsubscribe(sink);
        });
    }

    void OnContentStatusChanged(IpmContentUpdateStatus status) override {
        requests_.OnContentStatusChanged(status);
    }

    // Replaces only the tag; the rest of locale_ stays as the constructor got it. Requests that
    // have already resolved their locale keep the old one, because they work on a copy.
    void OnLocalizationChanged(std::string_view, std::string_view newLocale) override {
        std::scoped_lock lock(generalLock_);
        locale_.tag = newLocale;
    }

    result_t OnGoingToStop() override {
        TUVA_TRACE(tracer(), 700) << "OnGoingToStop";
        Shutdown();
        return sOk;
    }

    void Shutdown() override {
        // exchange returns the previous value, so only the first call gets false and shuts
        // requests_ down; a second call, for example after OnGoingToStop, does nothing. The flag
        // is set before requests_.Shutdown() runs, so Serve already refuses new calls while that
        // is in progress.
        if (!stopped_.exchange(true)) requests_.Shutdown();
    }

private:
    // Owns neither the service nor the callback, because the callback may own this request.
    class Request final : public tuva::Implements<ICancellableRequest> {
    public:
        Request(std::weak_ptr<LogicBase> service, SerId type, const IContentAsyncCallback* callback)
            : service_(std::move(service)), type_(type), callback_(callback) {}

        result_t Cancel() override {
            // The locked pointer keeps the service alive until Cancel returns. The cast is valid
            // because GetContentAsync, which creates these objects, passes the weak pointer of an
            // IpmService. A destroyed service gives eInvalidState, whereas one that is merely
            // stopping gives sFalse through Serve.
            const auto service = std::static_pointer_cast<IpmService>(service_.lock());
            return service ? service->Cancel(type_, callback_) : tuva::eInvalidState;
        }

    private:
        const std::weak_ptr<LogicBase> service_;
        const SerId type_;
        // Not dereferenced in this class: together with type_ it tells requests_ which request to
        // remove.
        const IContentAsyncCallback* const callback_;
    };

    template <class Action>
    result_t Serve(Action action) {
        // When stopping, the action doesn't run at all, so output parameters keep their values and
        // arguments aren't checked: a null callback then gives sFalse, not eInvalidArgument.
        return stopped_ || IsStopping() ? tuva::sFalse : Guarded(action);
    }

    bool IsGiven(const void* callback) const {
        return tuva::Expect(tracer(), callback != nullptr, "callback");
    }

    LocalePair ProductLocale() {
        std::scoped_lock lock(generalLock_);
        // Returns a copy made under the lock, so callers can read the tag while
        // OnLocalizationChanged replaces it.
        return locale_;
    }

    LocalePair Resolve(const LocalePair* given) {
        LocalePair locale = given ? *given : ProductLocale();
        // The customizer is optional, and it can change the tag of a locale given by the caller as
        // well as the product's. It gets a temporary copy as input because its output is
        // locale.tag itself, which would otherwise change the input during the call. Its result
        // isn't needed: the tag is used as it stands afterwards.
        if (auto* const customizer = Find<tuva::IIpmLocaleCustomizer>())
            std::ignore = customizer->CustomizeLocale(LocalePair(locale), locale.tag);
        return locale;
    }

    result_t GetContentAsync(SerId type, const LocalePair* locale, IContentAsyncCallback* callback,
                             InterfacePtr<ICancellableRequest>* request, bool updated) {
        // Must come before AddRequest, which takes the callback by reference.
        if (!IsGiven(callback)) return tuva::eInvalidArgument;
        TUVA_TRACE(tracer(), 700) << "GetContentAsync(" << InTrace(type) << "), callback: " << callback
                                  << (locale ? ", locale: " + locale->tag : "");
        const result_t result =
            Guarded([&] { return requests_.AddRequest(type, Resolve(locale), *callback, updated); });
        // Callers that don't need to cancel may pass a null `request`. It is filled only after
        // AddRequest has returned, so a callback must not count on finding it set.
        if (result == sOk && request) *request = tuva::Make<Request>(GetWeakSelf(), type, callback);
        TUVA_TRACE(tracer(), 700) << "GetContentAsync(" << InTrace(type) << "), rc: " << result;
        return result;
    }

    // Reached through Request::Cancel. Serve applies here too, so cancelling after the stop
    // returns sFalse without touching requests_.
    result_t Cancel(SerId type, const IContentAsyncCallback* callback) {
        return Serve([&] {
            TUVA_TRACE(tracer(), 700)
                << "Content async request cancellation, contentTypeId: " << InTrace(type)
                << ", callback: " << callback;
            const result_t result = requests_.RemoveRequest(type, callback);
            TUVA_TRACE(tracer(), 700) << "Content async request has been canceled, rc: " << result;
            return result;
        });
    }

    LocalePair locale_;
    IpmContentAsyncRequestsHandler requests_;
    // Atomic because Serve reads it without taking generalLock_.
    std::atomic<bool> stopped_ = false;
};

}  // namespace

// A const object at namespace scope has internal linkage by default; extern makes the record
// visible to other source files, although the class itself stays in the unnamed namespace.
extern const LogicRegistryRecord kIpmService = LogicRegistryRecord::Of<IpmService>();

}  // namespace bl::ipm
