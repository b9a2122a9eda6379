// The state of the network, and its listeners.
#include "winapi/network.h"

#include <utility>

#include "com_object.h"
#include "kernel.h"
#include "winapi/machine/wlan.h"

namespace winapi {
namespace {

// Held both by the handle table and by NetworkListeners::adapters. The callback and context can't
// change after construction, so Tell's thread can use them without a lock of their own.
struct AdapterListener final : Object {
    AdapterListener(PIPINTERFACE_CHANGE_CALLBACK callback, void* context)
        : callback(callback), context(context) {}
    std::string Describe() const override { return "Notification of adapters"; }

    const PIPINTERFACE_CHANGE_CALLBACK callback;
    void* const context;
};

}  // namespace

struct NetworkListeners {
    // Runs `tell` on another thread, as Windows does.
    void Tell(const std::function<void()>& tell) {
        // Capturing by reference works because join keeps the caller here until tell has returned.
        // The caller must not hold a lock that tell takes, such as Network's mutex_, or both
        // threads would wait forever. A callback run under this mutex must not subscribe or
        // unsubscribe adapters or sinks from its own thread.
        std::thread([&] {
            std::scoped_lock lock(mutex);
            tell();
        }).join();
    }

    std::mutex mutex;  // also held while listeners are called, so that unsubscribing waits for them
    std::vector<std::shared_ptr<AdapterListener>> adapters;
    std::map<DWORD, INetworkListManagerEvents*> sinks;  // by cookie, with a reference each
    // Raised before use, so the first cookie given out is 1.
    DWORD lastCookie = 0;

    // Calls the Windows Runtime handlers from a copy, so that unsubscribing doesn't wait for them.
    void TellHandlers() {
        std::unique_lock lock(handlersMutex);
        // The copied shared pointers keep the handlers alive after the lock is released. A handler
        // removed just after the copy may therefore still be called once more.
        const auto called = handlers;
        lock.unlock();
        for (const auto& [token, handler] : called) handler->Invoke(nullptr);
    }

    std::mutex handlersMutex;
    std::map<EventRegistrationToken, std::shared_ptr<NetworkStatusChangedEventHandler>> handlers;
    std::int64_t lastToken = 0;
};

namespace {

constexpr auto CONNECT_E_NOCONNECTION = static_cast<HRESULT>(0x80040200);
constexpr auto CONNECT_E_CANNOTCONNECT = static_cast<HRESULT>(0x80040202);

// These are the listeners that Network's setters tell, reached here by the COM classes and the
// adapter functions.
NetworkListeners& Listeners() {
    return Parts().network.listeners();
}

// Keeps no state: sinks live in NetworkListeners, so a cookie from one connection point can be
// given back through another.
class ConnectionPoint final : public ComObject<IConnectionPoint> {
    HRESULT Advise(IUnknown* sink, DWORD* cookie) override {
        if (const DWORD error = Enter("IConnectionPoint::Advise")) return ToHresult(error);
        void* events = nullptr;
        // A successful QueryInterface adds a reference, which the map keeps until Unadvise
        // releases it.
        if (sink->QueryInterface(INetworkListManagerEvents::kIid, &events) < 0)
            return CONNECT_E_CANNOTCONNECT;
        // Waits for a notification in progress, so a new sink first hears of the next change.
        std::scoped_lock lock(Listeners().mutex);
        *cookie = ++Listeners().lastCookie;
        Listeners().sinks[*cookie] = static_cast<INetworkListManagerEvents*>(events);
        return S_OK;
    }

    HRESULT Unadvise(DWORD cookie) override {
        if (const DWORD error = EnterClosing("IConnectionPoint::Unadvise")) return ToHresult(error);
        std::unique_lock lock(Listeners().mutex);
        // Taking the lock waits for a running notification, so the sink isn't called again once it
        // has been taken out. Its reference is dropped after unlocking, so the sink's own cleanup
        // runs without this lock.
        const auto sink = Listeners().sinks.extract(cookie);
        lock.unlock();
        // An unknown or already used cookie extracts an empty node.
        if (!sink) return CONNECT_E_NOCONNECTION;
        sink.mapped()->Release();
        return S_OK;
    }
};

class ConnectionPointContainer final : public ComObject<IConnectionPointContainer> {
    HRESULT FindConnectionPoint(const GUID& events, IConnectionPoint** point) override {
        *point = nullptr;
        if (const DWORD error = Enter("IConnectionPointContainer::FindConnectionPoint"))
            return ToHresult(error);
        if (events != INetworkListManagerEvents::kIid) return CONNECT_E_NOCONNECTION;
        *point = new ConnectionPoint;
        return S_OK;
    }
};

class NetworkListManager final : public ComObject<INetworkListManager> {
    HRESULT QueryInterface(const GUID& iid, void** object) override {
        // The container is a separate object made for this request, not another interface of this
        // one.
        if (iid != IConnectionPointContainer::kIid) return ComObject::QueryInterface(iid, object);
        *object = static_cast<IConnectionPointContainer*>(new ConnectionPointContainer);
        return S_OK;
    }

    HRESULT GetConnectivity(DWORD* connectivity) override {
        if (const DWORD error = Enter("INetworkListManager::GetConnectivity")) return ToHresult(error);
        *connectivity = Parts().network.connectivity();
        return S_OK;
    }
};

// The network's cost at the time of the request.
class ConnectionCost final : public ComObject<IConnectionCost> {
    HRESULT get_NetworkCostType(NetworkCostType* type) override { return Give(__func__, cost_.type, type); }
    HRESULT get_Roaming(bool* roaming) override { return Give(__func__, cost_.roaming, roaming); }
    HRESULT get_OverDataLimit(bool* over) override { return Give(__func__, cost_.overDataLimit, over); }
    HRESULT get_ApproachingDataLimit(bool* approaching) override {
        return Give(__func__, cost_.approachingDataLimit, approaching);
    }

    // The getters pass their own __func__, so that Enter gets the name of the function called and
    // not Give. On an error, out is left as it was.
    template <class T>
    static HRESULT Give(const char* function, T value, T* out) {
        if (const DWORD error = Enter(function)) return ToHresult(error);
        *out = value;
        return S_OK;
    }

    // Read once at construction, so the getters agree with each other even if SetCost runs between
    // them. A later cost needs another GetConnectionCost.
    const NetworkCost cost_ = Parts().network.cost();
};

class ConnectionProfile final : public ComObject<IConnectionProfile> {
    HRESULT GetConnectionCost(IConnectionCost** cost) override {
        *cost = nullptr;
        if (const DWORD error = Enter(__func__)) return ToHresult(error);
        *cost = new ConnectionCost;
        return S_OK;
    }
};

class NetworkInformation final : public ComObject<INetworkInformationStatics> {
    HRESULT GetInternetConnectionProfile(IConnectionProfile** profile) override {
        *profile = nullptr;
        if (const DWORD error = Enter(__func__)) return ToHresult(error);
        // Being offline isn't an error: the caller gets S_OK and a null profile. Reach::Local
        // still gives a profile.
        if (Parts().network.reach() != Network::Reach::Off) *profile = new ConnectionProfile;
        return S_OK;
    }

    HRESULT add_NetworkStatusChanged(NetworkStatusChangedEventHandler* handler,
                                     EventRegistrationToken* token) override {
        if (const DWORD error = Enter(__func__)) return ToHresult(error);
        handler->AddRef();
        // The reference added above belongs to this pointer, whose deleter is Release. Copies made
        // by TellHandlers share that one reference, and the last copy to go releases it.
        std::shared_ptr<NetworkStatusChangedEventHandler> held(handler, std::mem_fn(&IUnknown::Release));
        std::scoped_lock lock(Listeners().handlersMutex);
        *token = EventRegistrationToken{++Listeners().lastToken};
        Listeners().handlers[*token] = std::move(held);
        return S_OK;
    }

    HRESULT remove_NetworkStatusChanged(EventRegistrationToken token) override {
        if (const DWORD error = EnterClosing(__func__)) return ToHresult(error);
        std::unique_lock lock(Listeners().handlersMutex);
        // The node outlives the lock, so the handler's release runs after unlocking. An unknown
        // token removes nothing and still gives S_OK.
        const auto removed = Listeners().handlers.extract(token);
        lock.unlock();
        return S_OK;
    }
};

}  // namespace

IUnknown* MakeNetworkInformation() {
    return new NetworkInformation;
}

IUnknown* MakeNetworkListManager() {
    return new NetworkListManager;
}

// At first the maker's address accepts connections on ports 80 and 443; an endpoint not listed
// refuses.
Network::Network()
    : wlan_(std::make_shared<Wlan>()),
      listeners_(std::make_shared<NetworkListeners>()),
      connectivity_(NLM_CONNECTIVITY_IPV4_INTERNET),
      endpoints_{{{HostNames::kMakerAddress, 80}, Endpoint::Accepts},
                 {{HostNames::kMakerAddress, 443}, Endpoint::Accepts}} {}

Network::Reach Network::reach() const {
    std::scoped_lock lock(mutex_);
    return reach_;
}

// Tells listeners of the connectivity first and of the adapter second. For example, Off to
// Internet gives IPV4_INTERNET and then MibAddInstance, while Internet to Local gives
// IPV4_LOCALNETWORK and then MibParameterNotification.
void Network::SetReach(Reach reach) {
    std::unique_lock lock(mutex_);
    const Reach before = std::exchange(reach_, reach);
    // Must come before SetConnectivity, which locks the same mutex on another thread and waits for
    // that thread.
    lock.unlock();
    if (reach == before) return;
    SetConnectivity(reach == Reach::Internet ? NLM_CONNECTIVITY_IPV4_INTERNET
                    : reach == Reach::Local  ? NLM_CONNECTIVITY_IPV4_LOCALNETWORK
                                             : NLM_CONNECTIVITY_DISCONNECTED);
    ChangeAdapter(reach == Reach::Off    ? MibDeleteInstance
                  : before == Reach::Off ? MibAddInstance
                                         : MibParameterNotification);
}

DWORD Network::connectivity() const {
    std::scoped_lock lock(mutex_);
    return connectivity_;
}

void Network::SetConnectivity(DWORD connectivity) {
    // The value is stored inside Tell, so that changes made at the same time are announced in the
    // order they are stored. The inner block releases mutex_ before the calls, so a sink can ask
    // for the connectivity.
    listeners_->Tell([&] {
        {
            std::scoped_lock lock(mutex_);
            connectivity_ = connectivity;
        }
        for (const auto& [cookie, sink] : listeners_->sinks) sink->ConnectivityChanged(connectivity);
        listeners_->TellHandlers();
    });
}

NetworkCost Network::cost() const {
    std::scoped_lock lock(mutex_);
    return cost_;
}

void Network::SetCost(const NetworkCost& cost) {
    {
        std::scoped_lock lock(mutex_);
        cost_ = cost;
    }
    // A change of cost concerns the Windows Runtime handlers; sinks and adapter callbacks aren't
    // called.
    listeners_->Tell([&] { listeners_->TellHandlers(); });
}

void Network::ChangeAdapter(int notification) {
    listeners_->Tell([&] {
        // The callbacks get a pointer to this local row, which is valid during the call alone.
        MIB_IPINTERFACE_ROW row{.InterfaceIndex = 1};
        for (const auto& listener : listeners_->adapters)
            listener->callback(listener->context, &row, static_cast<MIB_NOTIFICATION_TYPE>(notification));
    });
}

void Network::SetEndpoint(std::string_view address, WORD port, Endpoint endpoint) {
    std::scoped_lock lock(mutex_);
    endpoints_[{std::string(address), port}] = endpoint;
}

Network::Endpoint Network::EndpointAt(std::string_view address, WORD port) const {
    std::scoped_lock lock(mutex_);
    const auto known = endpoints_.find({std::string(address), port});
    // Without Internet reach even a known endpoint refuses. Its entry stays, so it answers as
    // before once the reach returns.
    return reach_ == Reach::Internet && known != endpoints_.end() ? known->second : Endpoint::Refuses;
}

void Network::OnConnect(ConnectHandler handler) {
    std::scoped_lock lock(mutex_);
    onConnect_ = std::move(handler);
}

Network::Endpoint Network::Connect(const std::string& address, WORD port) const {
    std::unique_lock lock(mutex_);
    // The handler is copied and called without the lock, so it may call SetReach or SetEndpoint.
    // The endpoint is looked up afterwards, so such a change already counts for this connection.
    const ConnectHandler handler = onConnect_;
    lock.unlock();
    if (handler) handler(address, port);
    return EndpointAt(address, port);
}

// A loopbackPort of 0 withdraws the route, as RouteTo returns 0 for a missing route too. The
// name's addresses and accepting endpoints stay.
void Network::SetRoute(std::string_view name, WORD port, WORD loopbackPort) {
    constexpr char kRoutedAddress[] = "192.0.2.20";
    if (loopbackPort) {
        // A name that already resolves keeps its addresses; another gets the routed one.
        if (hosts_.Resolve(name).empty()) hosts_.Set(name, {kRoutedAddress});
        // Done before mutex_ is taken below, because SetEndpoint locks it itself.
        for (const std::string& address : hosts_.Resolve(name)) SetEndpoint(address, port, Endpoint::Accepts);
    }
    std::scoped_lock lock(mutex_);
    routes_[{FoldCase(ToUtf16(name)), port}] = loopbackPort;
}

WORD Network::RouteTo(std::string_view name, WORD port) const {
    std::scoped_lock lock(mutex_);
    const auto route = routes_.find({FoldCase(ToUtf16(name)), port});
    return reach_ == Reach::Internet && route != routes_.end() ? route->second : 0;
}

std::vector<DWORD> Network::dialUps() const {
    std::scoped_lock lock(mutex_);
    return dialUps_;
}

// The position in states decides the handle: the first state belongs to connection 1.
void Network::SetDialUps(std::vector<DWORD> states) {
    std::scoped_lock lock(mutex_);
    dialUps_ = std::move(states);
}

DWORD NotifyIpInterfaceChange(int, PIPINTERFACE_CHANGE_CALLBACK callback, void* context, BYTE,
                              HANDLE* notification) {
    if (const DWORD error = Enter(__func__)) return error;
    const auto listener = std::make_shared<AdapterListener>(callback, context);
    *notification = Parts().handles.Add(listener, 0, __func__);
    std::scoped_lock lock(Listeners().mutex);
    Listeners().adapters.push_back(listener);
    return 0;
}

DWORD CancelMibChangeNotify2(HANDLE notification) {
    if (const DWORD error = EnterClosing(__func__)) return error;
    const auto listener = Parts().handles.Find<AdapterListener>(notification);
    if (!listener) return ERROR_INVALID_PARAMETER;
    CloseAs<AdapterListener>(notification);
    std::scoped_lock lock(Listeners().mutex);
    // Compares pointers, so registering the same callback twice leaves the other registration
    // alone. The lock waits for a running callback, and none starts for this listener afterwards.
    std::erase(Listeners().adapters, listener.object);
    return 0;
}

DWORD RasEnumConnectionsW(RASCONNW* connections, DWORD* bytes, DWORD* count) {
    if (const DWORD error = Enter(__func__)) return error;
    *count = static_cast<DWORD>(Parts().network.dialUps().size());
    const DWORD needed = *count * sizeof(RASCONNW);
    // Both outputs are set even on failure, so a caller can ask for the size first. With two
    // connections and 0 bytes, it gets a count of 2, the size of two entries and
    // ERROR_BUFFER_TOO_SMALL. Without connections 0 bytes are enough.
    if (std::exchange(*bytes, needed) < needed) return ERROR_BUFFER_TOO_SMALL;
    for (DWORD i = 0; i < *count; ++i) connections[i] = {.hrasconn = HRASCONN{i + 1}};
    return 0;
}

DWORD RasGetConnectStatusW(HRASCONN connection, RASCONNSTATUSW* status) {
    if (const DWORD error = Enter(__func__)) return error;
    const std::vector<DWORD> states = Parts().network.dialUps();
    // Handle 1 is index 0. Handle 0 wraps around to the largest index, so the check below rejects
    // it along with handles past the end.
    const std::size_t index = static_cast<std::size_t>(connection) - 1;
    if (index >= states.size()) return ERROR_INVALID_HANDLE;
    status->rasconnstate = states[index];
    return 0;
}

}  // namespace winapi
