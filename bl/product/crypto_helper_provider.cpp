#include "bl/product/crypto_helper_provider.h"

#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"
#include "bl/core/tm_events.h"
#include "bl/migration/windows_refresh.h"
#include "bl/product/password_crypt.h"
#include "ostrel/guarded.h"
#include "tuva/host/storage.h"

namespace bl::product {
namespace {

using namespace product_platform;
using tuva::result_t;

class CryptoHelperProvider final
    : public Logic<CryptoHelperProvider, Requires<IBl, IRestoreAfterWindowsRefresh>,
                   Uses<ICryptoHelperService>, Serves<ICryptoHelperProvider>,
                   CreatedBy<IProductReadyEvent, ITmServiceRequestEvent, IBeforeGoingToStopEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0xF075A770};
    static constexpr char kName[] = "CryptoHelperProvider";
    using Logic::Logic;

    ~CryptoHelperProvider() override {
        if (const auto storage = StorageAs<tuva::IShutdown>()) std::ignore = storage->Shutdown();
    }

    bool IsRefreshRestoreDone() override { return refreshRestoreDone_; }

    result_t OnProductReady() override {
        return Guarded([this] {
            if (!OpenStorage()) {
                TUVA_TRACE(tracer(), 300) << "Secure storage is not available";
                return;
            }
            StartupType kind{};
            Get<IBl>().GetStartKind(kind);
            if (kind == StartupType::NotFirstStartInSession || restoreTried_.exchange(true)) return;
            refreshRestoreDone_ = Get<IRestoreAfterWindowsRefresh>().Restore() == tuva::sOk;
        });
    }

    ost::error_t OnServiceRequest(std::string_view service, void** out) override {
        if (service != "CryptoHelperService") return ost::eNotHandled;
        return ost_tuva::Guarded(tracer(), [&] { return Get<ICryptoHelperService>().CreateService(out); });
    }

    result_t OnBeforeGoingToStop() override {
        if (const auto storage = StorageAs<tuva::ISecureStorageControl>())
            std::ignore = storage->PrepareToStop();
        return tuva::sOk;
    }

private:
    bool OpenStorage() {
        auto storage = tuva::TryGet<tuva::INumberedValueStore>(*context().locator);
        std::scoped_lock lock(generalLock_);
        secureStorage_ = std::move(storage);
        return secureStorage_ != nullptr;
    }

    template <class I>
    tuva::InterfacePtr<I> StorageAs() {
        std::scoped_lock lock(generalLock_);
        return secureStorage_ ? secureStorage_.As<I>() : nullptr;
    }

    tuva::InterfacePtr<tuva::INumberedValueStore> secureStorage_;  // guarded by generalLock_
    std::atomic<bool> restoreTried_ = false;
    std::atomic<bool> refreshRestoreDone_ = false;
};

}  // namespace

extern const LogicRegistryRecord kCryptoHelperProvider = LogicRegistryRecord::Of<CryptoHelperProvider>();

}  // namespace bl::product
