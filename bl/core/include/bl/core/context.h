// The context that the container passes to every logic.
#pragma once

#include <functional>
#include <memory>

#include "tuva/host/environment.h"
#include "tuva/host/threads.h"
#include "tuva/service_locator.h"

namespace ost {
class ITaskManager;
enum class MessageClass : std::uint32_t;
enum class MessageId : std::uint32_t;
}  // namespace ost

namespace product_platform {

class MessageDispatcher;

struct ILogicThreadPool : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0x95065A9D};
    // Both return 0x80000051 once the pool is closed.
    virtual tuva::result_t AddTask(std::function<int()> task) = 0;
    virtual tuva::result_t AddTask(tuva::IRunnable* task) = 0;
};

// Gives a logic access to all others.
struct ILogicContainer {
    virtual ~ILogicContainer() = default;

    virtual bool IsStopping() const = 0;
    // Sends a message of the older framework from the product's object.
    virtual tuva::result_t sysSendMsg(ost::MessageClass messageClass, ost::MessageId id) = 0;
    virtual ost::ITaskManager* GetTaskManager() const = 0;
    // Throws if the interface isn't available: for example, UnknownLogic if no logic serves it, or
    // ProductStopping during the stop. With a class ID, only that logic is asked.
    virtual void GetRequiredInterface(tuva::InterfaceId iid, void** out, tuva::ClassId clsid = {}) = 0;
    // Never throws: `out` is null if no logic serves the interface. Returns false if a later request may
    // succeed.
    virtual bool GetOptionalInterface(tuva::InterfaceId iid, void** out, tuva::ClassId clsid = {}) = 0;
};

// Result code 0x80000100.
class UnknownLogic : public tuva::exception {
public:
    UnknownLogic(tuva::InterfaceId iid, tuva::ClassId clsid, Location where = Location::current());
    const char* what() const noexcept override { return text_; }

private:
    char text_[64];
};

// Result code 0x8000006A.
class ProductStopping : public tuva::exception {
public:
    explicit ProductStopping(Location where = Location::current());
    const char* what() const noexcept override { return "Product stopping"; }
};

class LivingLogics;

struct LogicContext {
    std::shared_ptr<LivingLogics> living;
    std::shared_ptr<ILogicContainer> container;
    tuva::InterfacePtr<ILogicThreadPool> threadPool;
    tuva::InterfacePtr<tuva::IServiceLocator> locator;
    std::shared_ptr<MessageDispatcher> dispatcher;
    tuva::InterfacePtr<tuva::IEnvironment> environment;
};

}  // namespace product_platform
