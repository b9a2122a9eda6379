// The product's states and settings, and the lock that guards them. In a logic that
// Requires<IProductSyncData>:
//
//   const bool updating = ProductStateLock(Get<IProductSyncData>())->updaterRunning;
//
//   const ProductStateWriteLock lock(Get<IProductSyncData>());
//   lock->SetSetting(&ost::cBLSettingsBase::InitMode, 0);
//
// Releasing the outermost lock announces the changes by messages, events, and reports, on that thread or on
// one that is still announcing earlier changes.
#pragma once

#include <map>

#include "ostrel/records/bl_settings.h"
#include "tuva/events.h"
#include "tuva/exception.h"
#include "tuva/vector.h"

namespace product_platform {

struct ProductStateData {
    template <class Record, class T>
    void SetSetting(T Record::* field, const std::type_identity_t<T>& value) {
        if (settings.*field == value) return;
        settings.*field = value;
        settingsChanged = true;
    }
    void SetAccountLogin(std::u16string_view login) {
        if (accountLogin == login) return;
        accountLogin = login;
        stateChanged = true;
    }

    ost::cBLSettings settings;
    tuva::string16_t accountLogin;  // for the customer portal
    bool updaterRunning = false;
    tuva::vector_t<tuva::string8_t> states;                // in the order raised
    std::map<tuva::string8_t, bool> pendingNotifications;  // states to report; true: as old states
    tuva::InterfacePtr<tuva::ITracer> tracer;

    // Changes under this lock, announced even if `states` is unchanged.
    bool settingsChanged = false;
    bool stateChanged = false;
};

struct IProductSyncData : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xE0ECE4ED};
    virtual tuva::result_t Lock(bool writer) = 0;
    virtual void Unlock() = 0;
    // Announces a change even if the states end up unchanged. Requires a write lock.
    virtual void NeedSendStateChanged() = 0;
    virtual ProductStateData* GetState() = 0;  // requires a lock
};

// A thread may hold several locks; other threads wait.
class ProductStateLock {
public:
    explicit ProductStateLock(IProductSyncData& data) : ProductStateLock(data, false) {}
    ~ProductStateLock() { data_.Unlock(); }
    ProductStateLock(const ProductStateLock&) = delete;
    ProductStateLock& operator=(const ProductStateLock&) = delete;

    const ProductStateData* operator->() const { return data_.GetState(); }

protected:
    ProductStateLock(IProductSyncData& data, bool writer) : data_(data) { tuva::Check(data.Lock(writer)); }

    IProductSyncData& data_;
};

class ProductStateWriteLock : public ProductStateLock {
public:
    explicit ProductStateWriteLock(IProductSyncData& data) : ProductStateLock(data, true) {}

    ProductStateData* operator->() const { return data_.GetState(); }
};

// --- Events -------------------------------------------------------------------------------------------

struct ProductStateChange {
    tuva::vector_t<tuva::string8_t> now, before;
};
struct IProductStateChangedEvent : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xA38EC48C};
    virtual tuva::result_t OnProductStateChanged(const ProductStateChange& change) = 0;
};
// Subscribes the host to the same event.
using IProductSyncDataEventsSubscription =
    tuva::ISubscription<IProductStateChangedEvent, tuva::InterfaceId{0xC6E2FF44}>;

}  // namespace product_platform
