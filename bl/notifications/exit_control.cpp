// Exits the product by stopping its service, not only the user interface.
#include "bl/core/logic.h"
#include "bl/notifications/task_saving.h"
#include "ostrel/message.h"
#include "tuva/host/service_control.h"

namespace bl::notifications {
namespace {

using namespace product_platform;
using tuva::result_t;

// Exit checks the request and queues a task; Leave then notifies the listeners and stops the
// service. generalLock_ protects locks_ and exiting_, and isn't held while listeners run or the
// service stops.
class ExitControl final : public Logic<ExitControl, Uses<tuva::IServiceControl>, Publishes<IExit>> {
public:
    static constexpr tuva::ClassId kClassId{0x152B3ECD};
    static constexpr char kName[] = "ExitControl";
    using Logic::Logic;

    result_t Exit(const ExitRequest* request) override {
        // A default ExitRequest has reason 0 and is refused here, like null.
        if (!request ||
            (request->reason != ExitReason::AskedByUi && request->reason != ExitReason::TellUiFirst))
            return tuva::eInvalidArgument;
        return Guarded([&] {
            // The task captures this pointer, which keeps the service object referenced until
            // Leave returns.
            const tuva::InterfacePtr service(&Get<tuva::IServiceControl>());
            std::scoped_lock lock(generalLock_);
            // A repeated request succeeds without a second task. This is tested before the locks,
            // so it succeeds even while locked.
            if (exiting_) return tuva::sOk;
            if (locks_ != 0) return tuva::eLocked;
            // Stopping may wait for the caller's thread.
            PushTask([this, service, reason = request->reason] { Leave(*service, reason); });
            // Set after PushTask, so that a failure to queue doesn't block later attempts. As the
            // lock is still held, Leave can't reset the flag before it is set here.
            exiting_ = true;
            return tuva::sOk;
        });
    }

    result_t Lock() override {
        std::scoped_lock lock(generalLock_);
        ++locks_;
        return tuva::sOk;
    }
    result_t Unlock() override {
        std::scoped_lock lock(generalLock_);
        // Surplus calls are ignored. A count of -1 would make Exit return eLocked although nobody
        // holds a lock.
        if (locks_ != 0) --locks_;
        return tuva::sOk;
    }

    result_t Subscribe(IExitSink* sink) override { return sinks_.Subscribe(sink); }
    result_t Unsubscribe(IExitSink* sink) override { return sinks_.Unsubscribe(sink); }

private:
    void Leave(tuva::IServiceControl& service, ExitReason reason) {
        TUVA_TRACE(tracer(), 700) << "Exit, reason " << static_cast<std::uint32_t>(reason);
        if (reason == ExitReason::TellUiFirst) {
            // A failure to send the message doesn't stop the exit.
            std::ignore = Guarded([&] {
                tuva::Check(context().container->sysSendMsg(ost::MessageClass::Product, ost::kGoingToStop));
            });
        }
        // Comes before the stop is known to succeed, so sinks may be called again when the user
        // retries.
        sinks_.Fire(&IExitSink::OnExit);
        // After success exiting_ stays true, and further requests queue nothing.
        if (Succeeded(TUVA_TRY(tracer(), service.StopService()))) return;
        std::scoped_lock lock(generalLock_);
        exiting_ = false;  // so that the user can try again
    }

    tuva::EventList<IExitSink> sinks_;
    int locks_ = 0;
    bool exiting_ = false;
};

}  // namespace

extern const LogicRegistryRecord kExitControl = LogicRegistryRecord::Of<ExitControl>();

}  // namespace bl::notifications
