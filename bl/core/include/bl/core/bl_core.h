// Starts and stops the business logic.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "bl/core/factory_container.h"
#include "bl/core/lifecycle.h"
#include "bl/core/message_dispatcher.h"
#include "bl/core/thread_pool.h"

namespace product_platform {

struct IProductSyncData;

class BlCore : public tuva::Implements<IBlCoreService, IBlSettings, ITmCallbacks> {
public:
    explicit BlCore(tuva::IServiceLocator& locator);

    ost::error_t Start(ost::Object* product) override;
    tuva::result_t Init(ost::ITaskManager* taskManager) override;
    void DestroyLogic() override { Destroy(true); }
    void DestroyLogicAtOnce() override { Destroy(false); }
    std::size_t CountLogics() override;

    ost::error_t SetSettings(const ost::Serializable& settings) override;
    ost::error_t GetSettings(ost::Serializable& settings) override;

    ost::error_t CustomizeSettings(std::string_view profile, ost::Serializable& settings, std::int32_t level,
                                   ost::CustomizeReason reason, void* extra) override;
    ost::error_t QueryService(std::uint32_t a1, std::uint32_t a2, std::string_view service,
                              void** out) override;
    ost::error_t AskAction(const ost::cProfile* task, ost::ActionId action, ost::Serializable* information,
                           ost::GuiId* gui, std::uint32_t* waitForGui) override;
    ost::error_t FilterTaskMessage(std::uintptr_t a1, std::uintptr_t a2, std::uintptr_t a3, std::uintptr_t a4,
                                   std::uintptr_t a5) override;

protected:
    ~BlCore() override;

    virtual void RegisterLogics(factory_container& container, ILogicContainer& logics) = 0;

private:
    class Gateway;

    // A pointer that threads can copy while the start or stop replaces it. Releases the old one outside the
    // lock.
    template <class Pointer>
    class Shared {
    public:
        Pointer Get() const {
            std::scoped_lock lock(mutex_);
            return pointer_;
        }
        void Set(Pointer pointer) {
            std::scoped_lock lock(mutex_);
            std::swap(pointer_, pointer);
        }

    private:
        mutable std::mutex mutex_;
        Pointer pointer_;
    };

    void CreateServiceLocator();
    void UnregisterServiceLocator();
    void FreeUnusedServices();
    ost::error_t StartLogic();
    void Destroy(bool resolveFirst);
    void ReleaseLogic(bool resolveFirst);
    template <class Call>
    ost::error_t ForwardTmCall(Call call);
    template <class I>
    tuva::InterfacePtr<I> GetRequired();

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    ost::Root* root_ = nullptr;

    // Connects the logics with each other. Outlives this object if someone still holds a logic.
    const std::shared_ptr<Gateway> gateway_;
    std::shared_ptr<MessageDispatcher> dispatcher_;
    std::vector<MessageDispatcher::Connection> messageConnections_;
    tuva::InterfacePtr<ThreadPoolImpl> threadPool_;
    tuva::InterfacePtr<tuva::IServiceLocator> decorator_;

    tuva::InterfacePtr<IProductSyncData> productSyncData_;
    tuva::InterfacePtr<IObjectInitDone> initDone_;
    Shared<tuva::InterfacePtr<IBlSettings>> settings_;
    Shared<tuva::InterfacePtr<ITmCallbacks>> tmCallbacks_;

    std::atomic<bool> destroyed_ = false;
    // Calls raise the count before reading the flag; the stop sets the flag before reading the count.
    std::atomic<bool> stopping_ = false;
    std::atomic<int> tmCallsInFlight_ = 0;
};

}  // namespace product_platform
