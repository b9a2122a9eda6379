// Owns the network detector, and reports its events in order, on another thread.
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "net_detector.h"
#include "tuva/event_proxy.h"
#include "tuva/expect.h"
#include "tuva/windows/sync.h"

namespace bl::network {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

using Subscribers = tuva::EventSource<tuva::ISubscriptionTo<INetDetectEvents>>;

// Renames Subscribe, because the logic has another function with this signature.
struct OstrelSubscription : IOstrelNetDetectSubscription {
    result_t Subscribe(INetDetectEvents* sink) final { return SubscribeOstrel(sink); }
    virtual result_t SubscribeOstrel(INetDetectEvents* sink) = 0;
};

class NetDetectEventsProxy final : public tuva::EventProxy<INetDetectEvents> {
public:
    using EventProxy::EventProxy;
    result_t OnNetDetectStatusChanged(NetDetectStatus status) override {
        return Forward(&INetDetectEvents::OnNetDetectStatusChanged, status);
    }
};

class NetDetectLogic final
    : public Logic<NetDetectLogic, WithPipeline, Serves<INetDetectOverride>,
                   Publishes<INetDetect, OstrelSubscription, Subscribers>, CreatedBy<IGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xB6FDD023};
    static constexpr char kName[] = "NetDetectLogic";

    explicit NetDetectLogic(Context context) : Logic(std::move(context)) {
        tuva::Check(free_.Create(false));
        tuva::Check(free_.Set());
        tuva::Check(terminate_->Create(false));
        tuva::Check(SetNetDetect(CreateNetDetector(*this->context().locator, *tracer(), terminate_).get()));
    }

    // --- Detector

    result_t Subscribe(std::uint32_t type) override { return Ask(&INetDetect::Subscribe, type); }
    result_t Unsubscribe(std::uint32_t type) override { return Ask(&INetDetect::Unsubscribe, type); }
    result_t IsInetAvailable() override { return Ask(&INetDetect::IsInetAvailable); }

    result_t SetNetDetect(INetDetect* replacement) override {
        return Guarded([&] {
            InterfacePtr<INetDetect> detector(replacement);  // releases the old detector after the lock
            const auto notifier = detector.As<INetDetectNotifier>();
            if (!notifier) throw tuva::BadQueryInterfaceException(INetDetectNotifier::kIid);
            tuva::Check(notifier->SetNotifyCallback([weak = GetWeakSelf()](NetDetectStatus status) {
                if (const auto self = std::static_pointer_cast<NetDetectLogic>(weak.lock()))
                    self->Announce(status);
            }));
            std::scoped_lock lock(generalLock_);
            if (stopped_) return tuva::eInvalidState;
            std::swap(detector_, detector);
            return tuva::sOk;
        });
    }

    // --- The older framework's subscriber

    result_t SubscribeOstrel(INetDetectEvents* sink) override {
        return Guarded([&] {
            if (!sink) return tuva::eInvalidArgument;
            if (IsStopping()) return tuva::eNotReady;
            if (const result_t waited = free_.Wait(); Failed(waited)) return waited;

            std::scoped_lock lock(generalLock_);
            if (IsStopping() || stopped_) return tuva::eNotReady;
            if (!tuva::Expect(tracer(), !ostrelSubscribed_, "!m_OstrelObjSubscribed")) {
                TUVA_TRACE(tracer(), 300)
                    << "Already have a subscriber! Multiple subscriptions are not supported.";
                return tuva::eInvalidState;
            }
            auto proxy = tuva::Make<NetDetectEventsProxy>(sink);
            tuva::Check(Subscribers::Subscribe(proxy.get()));
            proxy_ = std::move(proxy);
            ostrelSubscribed_ = true;
            std::ignore = free_.Reset();
            return tuva::sOk;
        });
    }

    result_t Unsubscribe() override {
        std::unique_lock lock(generalLock_);
        const auto proxy = proxy_;
        if (std::exchange(ostrelSubscribed_, false)) std::ignore = Subscribers::Unsubscribe(proxy.get());
        std::ignore = free_.Set();
        lock.unlock();
        // Outside the lock: this waits for a running call, which may need the lock.
        if (proxy) proxy->Detach();
        return tuva::sOk;
    }

    // --- Lifecycle

    result_t OnGoingToStop() override {
        std::unique_lock lock(generalLock_);
        stopped_ = true;
        const auto detector = std::move(detector_);
        lock.unlock();
        std::ignore = terminate_->Set();
        return Unsubscribe();
    }

    // After a failed start, OnGoingToStop may not be called, and the detector would keep other logics alive.
    void Shutdown() override {
        std::ignore = OnGoingToStop();
        Logic::Shutdown();
    }

private:
    template <class Operation, class... Arguments>
    result_t Ask(Operation operation, Arguments... arguments) {
        std::unique_lock lock(generalLock_);
        const auto detector = detector_;
        lock.unlock();
        return detector ? std::invoke(operation, *detector, arguments...) : tuva::eInvalidState;
    }

    void Announce(NetDetectStatus status) {
        std::ignore = PushSequentialTask(
            [this, status] { Subscribers::Fire(&INetDetectEvents::OnNetDetectStatusChanged, status); });
    }

    tuva::windows::Event free_;  // set while the older framework has no subscriber
    // Stops the product's own detector, which callers may hold longer than this logic lives.
    const std::shared_ptr<tuva::windows::Event> terminate_ = std::make_shared<tuva::windows::Event>();

    // Guarded by `generalLock_`:
    InterfacePtr<INetDetect> detector_;
    InterfacePtr<NetDetectEventsProxy> proxy_;  // kept, so that Unsubscribe can always wait for its call
    bool ostrelSubscribed_ = false;
    bool stopped_ = false;
};

}  // namespace

extern const LogicRegistryRecord kNetDetectLogic = LogicRegistryRecord::Of<NetDetectLogic>();

}  // namespace bl::network
