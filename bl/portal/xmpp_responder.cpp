// Sends the reply to one of the portal's requests.
#include "bl/core/task_pipeline.h"
#include "common_info.h"
#include "xmpp_proxies.h"
#include "xmpp_senders.h"

namespace bl::portal {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

class XmppResponder final : public ProxyTarget<IXmppResponder, IXmppClientEvents> {
public:
    XmppResponder(const LogicBase& client, std::string_view requestId, std::string_view requester,
                  std::string_view productVersion)
        : locator_(client.context().locator),
          tracer_(client.tracer()),
          requestId_(requestId),
          requester_(requester),
          productVersion_(productVersion),
          pipeline_(client) {
        tuva::Check(tuva::GetInterfaceNoThrow(*locator_, transport_));
        tuva::Check(clientEvents_.Subscribe(*locator_, this));
    }

    result_t Reply(const tuva::any_struct_t& reply) override {
        return tuva::Guarded(tracer_.get(), [&] {
            std::scoped_lock lock(lock_);
            if (HasReplied()) return tuva::eAlreadyDone;
            if (!reply) return tuva::eInvalidArgument;
            reply_ = reply;
            return connected_ ? PlanSending() : tuva::sOk;
        });
    }

    result_t OnInitialized() override { return tuva::sOk; }
    result_t OnConnectionChanged(bool connected) override {
        return UnlessGone(tracer_.get(), [&] {
            std::scoped_lock lock(lock_);
            const bool changed = std::exchange(connected_, connected) != connected;
            return changed && connected && reply_ ? PlanSending() : tuva::sOk;
        });
    }

private:
    bool HasReplied() const { return !transport_; }

    result_t PlanSending() {
        return pipeline_.PushTask([self = InterfacePtr(this)] { self->SendMessage(); }, "SendMessage");
    }

    // Under the lock, so that Reply either replaces the reply or learns that it was sent.
    void SendMessage() {
        std::scoped_lock lock(lock_);
        if (!connected_ || !reply_) return;
        tuva::any_struct_t reply = std::move(reply_);
        const auto transport = std::move(transport_);
        FillCommonInfo(reply, *locator_, productVersion_);
        std::ignore = TUVA_TRY(tracer_.get(), transport->Send(reply.view(), {.jid = requester_}, requestId_));
    }

    const InterfacePtr<tuva::IServiceLocator> locator_;
    const InterfacePtr<tuva::ITracer> tracer_;
    const tuva::string8_t requestId_, requester_, productVersion_;

    std::mutex lock_;
    bool connected_ = true;  // the request has just arrived
    tuva::any_struct_t reply_;
    InterfacePtr<IXmppTransport> transport_;  // null after the first attempt to send

    SequentialTaskPipeline pipeline_;
    ClientSubscription clientEvents_;
};

}  // namespace

InterfacePtr<IXmppResponder> MakeResponder(const LogicBase& client, std::string_view requestId,
                                           std::string_view requester, std::string_view productVersion) {
    return tuva::Make<XmppResponder>(client, requestId, requester, productVersion);
}

}  // namespace bl::portal
