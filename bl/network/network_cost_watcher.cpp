#include "network_cost_watcher.h"

#include "bl/network/cost_aware_networking.h"
#include "tuva/bool_text.h"
#include "tuva/expect.h"
#include "tuva/windows/com.h"
#include "winapi/base.h"
#include "winapi/com_base.h"
#include "winapi/modules.h"

namespace bl::network {
namespace {

using namespace winapi;
using tuva::result_t;
using tuva::windows::ComPtr;

tuva::trace::WriteHex32 Traced(HRESULT result) {
    return {static_cast<std::uint32_t>(result)};
}

bool Worked(tuva::ITracer* tracer, const char* call, HRESULT result) {
    if (result >= 0) return true;
    const DWORD error = GetLastError();
    TUVA_TRACE(tracer, 300) << call << " failed: " << Traced(result) << "; GetLastError: " << error;
    return false;
}

// Throws on failure or null.
template <class Owner, class T>
ComPtr<T> Fetch(tuva::ITracer* tracer, const char* call, Owner& owner, HRESULT (Owner::*get)(T**)) {
    T* object = nullptr;
    tuva::Check(Worked(tracer, call, (owner.*get)(&object)) && object != nullptr);
    return ComPtr<T>(object);
}

HRESULT GetNetworkInformation(ComPtr<INetworkInformationStatics>& network) {
    HSTRING_HEADER header;
    HSTRING name = nullptr;
    HRESULT result = WindowsCreateStringReference(kNetworkInformationClass,
                                                  std::size(kNetworkInformationClass) - 1, &header, &name);
    if (result < 0) return result;
    void* factory = nullptr;
    result = RoGetActivationFactory(name, INetworkInformationStatics::kIid, &factory);
    network.reset(static_cast<INetworkInformationStatics*>(factory));
    WindowsDeleteString(name);
    return result;
}

// The system may call the handler after its removal. Such calls do nothing.
class NetworkStatusChangedHandler final : public ComObject<NetworkStatusChangedEventHandler> {
public:
    explicit NetworkStatusChangedHandler(NetworkCostWatcher& watcher) : watcher_(&watcher) {}

    HRESULT Invoke(IUnknown*) override {
        const std::scoped_lock lock(mutex_);
        if (watcher_) watcher_->PushUpdate(false);
        return S_OK;
    }
    void Unbind() {
        const std::scoped_lock lock(mutex_);
        watcher_ = nullptr;
    }

private:
    std::mutex mutex_;
    NetworkCostWatcher* watcher_;
};

// Keeps the handler registered. A failure is only traced.
class Registration {
public:
    Registration(tuva::ITracer* tracer, INetworkInformationStatics& network,
                 NetworkStatusChangedHandler& handler)
        : network_(network), handler_(handler), result_(network.add_NetworkStatusChanged(&handler, &token_)) {
        if (result_ < 0) {
            TUVA_TRACE(tracer, 300) << "Add_NetworkStatusChanged failed, hr = " << Traced(result_);
        }
    }
    ~Registration() {
        handler_.Unbind();
        if (result_ >= 0) network_.remove_NetworkStatusChanged(token_);
    }

private:
    INetworkInformationStatics& network_;
    NetworkStatusChangedHandler& handler_;
    EventRegistrationToken token_{};
    const HRESULT result_;
};

}  // namespace

result_t NetworkCostWatcher::CreateEvents() {
    const result_t result = stop_.Create(/*autoReset=*/false);
    return Failed(result) ? result : update_.Create(/*autoReset=*/true);
}

void NetworkCostWatcher::Start() {
    const std::scoped_lock lock(threadLock_);
    if (thread_.handle()) return;
    // These libraries are never unloaded.
    const bool libraryLoaded = LoadLibraryW(u"api-ms-win-core-winrt-l1-1-0.dll") != HMODULE{} &&
                               LoadLibraryW(u"api-ms-win-core-winrt-string-l1-1-0.dll") != HMODULE{};
    if (!TUVA_EXPECT(tracer_, libraryLoaded)) return;
    if (Succeeded(TraceFailure(
            tracer_, thread_.Start([this] { std::ignore = UpdateNetworkStateThread(); }),
            "m_updateNetworkStateThread.Create([this]() { return UpdateNetworkStateThread(); })")))
        SetThreadDescription(thread_.handle().get(), product_platform::kNetworkCostThread);
}

void NetworkCostWatcher::Stop() {
    const std::scoped_lock lock(threadLock_);
    if (!thread_.handle()) return;
    std::ignore = stop_.Set();
    const result_t waited = thread_.handle().Wait();
    TUVA_TRACE(tracer_, 700) << "Waiting of network information thread result = " << waited;
    thread_.Join();
}

void NetworkCostWatcher::PushUpdate(bool force) {
    TUVA_TRACE(tracer_, 700) << "Network status update task was pushed, forceNotify = "
                             << tuva::TrueOrFalse(force);
    const std::scoped_lock lock(queueLock_);
    queue_.push_back(force);
    std::ignore = update_.Set();
}

// --- On the watcher's thread ----------------------------------------------------------------------------

result_t NetworkCostWatcher::UpdateNetworkStateThread() {
    TUVA_TRACE(tracer_, 700) << "UpdateNetworkStateThread started";
    if (const HRESULT entered = RoInitialize(RO_INIT_MULTITHREADED); entered < 0) {
        TUVA_TRACE(tracer_, 300) << "RoInitialize failed: " << Traced(entered);
        return tuva::eUnspecifiedError;
    }
    result_t result = tuva::eUnspecifiedError;
    ComPtr<INetworkInformationStatics> network;
    if (const HRESULT found = GetNetworkInformation(network); found < 0 || !network) {
        TUVA_TRACE(tracer_, 300) << "cannot get activation factory for INetworkInformationStatics: "
                                 << Traced(found);
    } else {
        result = Watch(*network);
    }
    network.reset();
    TUVA_TRACE(tracer_, 700) << "UpdateNetworkStateThread exited, rc = " << result;
    RoUninitialize();
    return result;
}

result_t NetworkCostWatcher::Watch(INetworkInformationStatics& network) {
    const ComPtr<NetworkStatusChangedHandler> eventHandlerProxy(new (std::nothrow)
                                                                    NetworkStatusChangedHandler(*this));
    if (!tuva::Expect(tracer_, eventHandlerProxy != nullptr, "eventHandlerProxy")) return tuva::eOutOfMemory;
    // Register before the first reading, so that no change is missed.
    const Registration registration(tracer_, network, *eventHandlerProxy);
    UpdateNetworkState(network, false);
    return WorkOffUpdates(network);
}

result_t NetworkCostWatcher::WorkOffUpdates(INetworkInformationStatics& network) {
    const HANDLE events[] = {stop_.get(), update_.get()};
    for (;;) {
        switch (WaitForMultipleObjects(std::size(events), events, FALSE, INFINITE)) {
            case WAIT_OBJECT_0:
                TUVA_TRACE(tracer_, 700) << "Stop event signaled, exit thread";
                return tuva::sOk;
            case WAIT_OBJECT_0 + 1:
                for (bool force = false; PopUpdate(force);) UpdateNetworkState(network, force);
                break;
            default:
                const DWORD error = GetLastError();
                TUVA_TRACE(tracer_, 300) << "WaitForMultipleObjects failed: " << error;
                return tuva::eUnspecifiedError;
        }
    }
}

bool NetworkCostWatcher::PopUpdate(bool& force) {
    const std::scoped_lock lock(queueLock_);
    if (queue_.empty()) return false;
    force = queue_.front();
    queue_.pop_front();
    return true;
}

// Reports nothing on failure or without a network.
void NetworkCostWatcher::UpdateNetworkState(INetworkInformationStatics& network, bool force) {
    TUVA_TRACE(tracer_, 700) << "UpdateNetworkState started";
    forcePending_ |= force;
    std::ignore = tuva::Guarded(tracer_, [&] {
        const auto profile = Fetch(tracer_, "GetInternetConnectionProfile", network,
                                   &INetworkInformationStatics::GetInternetConnectionProfile);
        const auto cost =
            Fetch(tracer_, "GetConnectionCost", *profile, &IConnectionProfile::GetConnectionCost);
        NetworkCostType type{};
        tuva::Check(Worked(tracer_, "get_NetworkCostType", cost->get_NetworkCostType(&type)));

        const auto trace = [&](const char* call, const char* label, auto get) {
            if (bool value = false; Worked(tracer_, call, (*cost.*get)(&value))) {
                TUVA_TRACE(tracer_, 700) << label << tuva::TrueOrFalse(value);
            }
        };
        trace("get_Roaming", "Roaming: ", &IConnectionCost::get_Roaming);
        trace("get_OverDataLimit", "OverDataLimit: ", &IConnectionCost::get_OverDataLimit);
        trace("get_ApproachingDataLimit",
              "ApproachingDataLimit: ", &IConnectionCost::get_ApproachingDataLimit);
        onCost_(type, std::exchange(forcePending_, false));
    });
}

}  // namespace bl::network
