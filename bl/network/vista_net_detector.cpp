#include "vista_net_detector.h"

#include "tuva/exception.h"
#include "winapi/com_base.h"

namespace bl::network {

using namespace winapi;
using tuva::trace::WriteHex32;

class VistaNetDetector::Sink final : public ComObject<INetworkListManagerEvents>, tuva::ModuleObject {
public:
    explicit Sink(tuva::ITracer* tracer) : tracer_(tracer) { tuva::Check(changed.Create(true)); }

    HRESULT ConnectivityChanged(DWORD now) override {
        TUVA_TRACE(tracer_.get(), 700) << "VistaNetDetector::ConnectivityChanged: " << now;
        connectivity = now;
        std::ignore = changed.Set();
        return S_OK;
    }

    static constexpr DWORD kUnknown = 0xFFFFFFFF;
    std::atomic<DWORD> connectivity = kUnknown;
    tuva::windows::Event changed;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

VistaNetDetector::VistaNetDetector(tuva::ITracer* tracer) : tracer_(tracer), sink_(new Sink(tracer)) {
    TUVA_TRACE(tracer_, 700) << "VistaNetDetector::ctor";
}

VistaNetDetector::~VistaNetDetector() {
    TUVA_TRACE(tracer_, 700) << "VistaNetDetector::Deinitialize";
    const HRESULT result = point_ ? point_->Unadvise(cookie_) : S_OK;
    TUVA_TRACE(tracer_, 700) << "VistaNetDetector::Deinitialize complete, hr = " << WriteHex32{DWORD(result)};
    TUVA_TRACE(tracer_, 700) << "VistaNetDetector::~dtor";
}

VistaNetDetector::Outcome VistaNetDetector::Initialize() {
    void* found = nullptr;
    if (!Worked(CoCreateInstance(CLSID_NetworkListManager, nullptr, CLSCTX_ALL, INetworkListManager::kIid,
                                 &found),
                " cannot create instance"))
        return Outcome::Unavailable;
    const ComPtr<INetworkListManager> manager(static_cast<INetworkListManager*>(found));

    if (!Worked(manager->QueryInterface(IConnectionPointContainer::kIid, &found), " cannot query interface"))
        return Outcome::Unavailable;
    const ComPtr<IConnectionPointContainer> container(static_cast<IConnectionPointContainer*>(found));

    IConnectionPoint* events = nullptr;
    if (!Worked(container->FindConnectionPoint(INetworkListManagerEvents::kIid, &events),
                " cannot find connection point"))
        return Outcome::Unavailable;
    ComPtr<IConnectionPoint> point(events);

    if (!Worked(point->Advise(sink_.get(), &cookie_), ", advise error")) return Outcome::EventsRefused;
    point_ = std::move(point);

    DWORD first = 0, unknown = Sink::kUnknown;
    if (!Worked(manager->GetConnectivity(&first), ", get connectivity error")) return Outcome::Unavailable;
    sink_->connectivity.compare_exchange_strong(unknown, first);  // an event meanwhile is newer
    return Outcome::Listening;
}

DWORD VistaNetDetector::connectivity() const {
    return sink_->connectivity;
}

HANDLE VistaNetDetector::changed() const {
    return sink_->changed.get();
}

bool VistaNetDetector::Worked(HRESULT result, const char* failure) const {
    if (result < 0)
        TUVA_TRACE(tracer_, 300) << "VistaNetDetector" << failure << ", hr = " << WriteHex32{DWORD(result)};
    return result >= 0;
}

}  // namespace bl::network
