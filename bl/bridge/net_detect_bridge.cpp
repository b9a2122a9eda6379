// Lets the older framework query the network state, and notifies it of changes.
#include "bl/network/net_detect.h"
#include "classes.h"
#include "ostrel/network_messages.h"
#include "ostrel/root.h"
#include "tuva/service_locator.h"

namespace bl::bridge {
namespace {

using namespace ost;
using ost::error_t;
using tuva::InterfacePtr;
using tuva::result_t;

class Sender final : public tuva::Implements<INetDetectEvents> {
public:
    explicit Sender(Object& object) : object_(object) {}

    result_t OnNetDetectStatusChanged(NetDetectStatus status) override {
        switch (status) {
            case NetDetectStatus::InternetLost:
                return Send(kInternetLost);
            case NetDetectStatus::InternetDetected:
                return Send(kInternetDetected);
            case NetDetectStatus::NetworkLost:
                return Send(kNetworkLost);
            case NetDetectStatus::NetworkDetected:
                return Send(kNetworkDetected);
            default:
                return tuva::eUnexpected;
        }
    }

private:
    result_t Send(MessageId id) {
        return ost_tuva::OstrelErrorToTuvaResult(object_.SendMessage(MessageClass::Network, id));
    }

    Object& object_;
};

class NetDetectBridge final : public INetDetectBridge {
public:
    using INetDetectBridge::INetDetectBridge;

    error_t ObjectInitDone() override {
        return Call<IOstrelNetDetectSubscription>([this](auto& source) {
            sender_ = tuva::Make<Sender>(object());
            return source.Subscribe(sender_.get());
        });
    }
    error_t ObjectPreClose() override {
        return Call<IOstrelNetDetectSubscription>([](auto& source) { return source.Unsubscribe(); });
    }

    error_t GetNetworkState() override {
        result_t available = tuva::sOk;
        const error_t error = Call<INetDetect>([&](auto& detection) {
            available = detection.IsInetAvailable();
            return available;
        });
        if (Failed(error) || available == tuva::sOk) return error;
        return available == tuva::sFalse ? eUnspecifiedError : eUnexpected;
    }
    error_t SetNetworkOption1(bool on) override {
        return Call<INetDetect>([on](auto& detection) { return detection.Subscribe(on); });
    }
    error_t SetNetworkOption2(bool on) override {
        return Call<INetDetect>([on](auto& detection) { return detection.Unsubscribe(on); });
    }

private:
    template <class Service, class Action>
    static error_t Call(Action action) {
        InterfacePtr<Service> service;
        const result_t found = tuva::GetInterfaceNoThrow(*ost_tuva::GetSL(), service);
        return ost_tuva::TuvaResultToOstrelError(Failed(found) ? found : action(*service));
    }

    InterfacePtr<Sender> sender_;
};

}  // namespace

std::unique_ptr<ObjectBase> CreateNetDetectBridge(Object& object, std::uint32_t interfaceId) {
    return CreateImplementation<NetDetectBridge, kNetDetectBridgeClass.interfaceId>(object, interfaceId);
}

}  // namespace bl::bridge
