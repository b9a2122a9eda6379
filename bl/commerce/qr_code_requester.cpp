// Provides the QR code of the user's account, or else the product's own.
#include "bl/commerce/qr_code.h"
#include "bl/core/lifecycle.h"
#include "bl/core/logic.h"

namespace bl::commerce {
namespace {

using namespace product_platform;
using tuva::InterfacePtr;
using tuva::result_t;

// A version 4 QR code has 17 + 4 * 4 = 33 modules a side.
constexpr std::uint32_t kStaticSize = 33;
constexpr std::uint32_t kStaticValidity = 1800;
// qrencode -v 4 -l M https://www.norvane.example/vpn/mobile
constexpr std::string_view kStaticModules =
    "#######..#...##.##.##..#..#######"
    "#.....#....#####.#..#.#.#.#.....#"
    "#.###.#.#..#.#..###.#..#..#.###.#"
    "#.###.#.#####.###...####..#.###.#"
    "#.###.#.#.#.#..#.##.....#.#.###.#"
    "#.....#.###.#..##.#.#.#...#.....#"
    "#######.#.#.#.#.#.#.#.#.#.#######"
    "........#...#..#..#..##.#........"
    "#.#####..##..#####....#.#.#####.."
    "...###....###...#.######..##.##.#"
    "#.###.####.##..##.#..#..###.#.##."
    ".#..#..#.##...#.#..#####..#.####."
    "..#...#.#..##.....##.#.#####.#.##"
    "##.#.#.##########...###....#.#.##"
    ".###..#..##.###...##...####..#.#."
    "#.#....####.#...#..###.#.##..##.."
    "##.####.....#.#..#.#..####.##...#"
    ".#..##..###...#..###..######.##.#"
    ".#..####.#..#.####..#.#....##.##."
    "#...##..#.#.#.#####.#..#.#.######"
    "#...#.#####...###...###....###.##"
    "#..#.#.#.##...##.##..#..##....#.#"
    "#.#.#.####.#..###...#.#..#.#...#."
    "#.#.#..####.#..#.....#..###.###.#"
    "#.#.###...####.#.#....#.#####..#."
    "........#.#.##..#..###.##...#.#.#"
    "#######...#.####..#..#.##.#.#.#.."
    "#.....#.#..###.##..######...###.#"
    "#.###.#.###.##....##.#..######.##"
    "#.###.#.##..##.##...####.#..#...#"
    "#.###.#.#..#......##.#.#####.##.."
    "#.....#...#...#.#.#####.###.###.."
    "#######.#.##.#...#.#..##..##...#.";
// 33 * 33 = 1089 characters. This catches a lost or extra character in the total, but not a row
// that took one from its neighbour.
static_assert(kStaticModules.size() == kStaticSize * kStaticSize);

// The fallback for both the requester and the control. An exception from the callback becomes a
// failed result here, so callers only have to look at the result.
result_t DeliverStaticCode(IQrCodeCallback& callback, tuva::ITracer* tracer) {
    return tuva::Guarded(tracer, [&] {
        QrCode code{.size = kStaticSize, .validity = kStaticValidity};
        // Modules go row by row, so row r and column c, counted from 0, are at r * 33 + c: row 1,
        // column 6 is entry 39, which is true.
        for (const char module : kStaticModules) code.modules.push_back(module == '#');
        return callback.OnQrCode(code);
    });
}

// Stands between the QR code service and the caller's callback. A received code is passed on,
// while a failure is answered with the static code, so the caller is offered a code in both cases.
class QrCodeCallbackControl final : public tuva::Implements<IQrCodeReceiver> {
public:
    QrCodeCallbackControl(tuva::IServiceLocator& locator, IQrCodeCallback& callback)
        : tracer_(tuva::MakeComponentTracer(locator, "QrCodeCallbackControl")), callback_(&callback) {}

    result_t OnQrCode(const QrCode& code) override {
        return tuva::Guarded(tracer_.get(), [&] { return callback_->OnQrCode(code); });
    }
    // The service's error code is dropped; the result says only whether the static code was
    // delivered.
    result_t OnQrCodeFailed(result_t) override { return DeliverStaticCode(*callback_, tracer_.get()); }

private:
    const InterfacePtr<tuva::ITracer> tracer_;
    const InterfacePtr<IQrCodeCallback> callback_;
};

// Falls back to the static code at three points: without a connected named account, when the
// request itself fails, and, through QrCodeCallbackControl, when the service reports a failure.
class QrCodeRequesterImpl final : public Logic<QrCodeRequesterImpl, ManagedByHost,
                                               Publishes<IQrCodeRequester>, CreatedBy<IStartupEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x6335C03E};
    static constexpr char kName[] = "QrCodeRequesterImpl";
    using Logic::Logic;

    result_t OnStartup(bool) override {
        return Guarded([&] {
            TUVA_TRACE(tracer(), 700) << "OnStartup";
            InterfacePtr<tolk::ITolkClient> client;
            InterfacePtr<IQrCodeService> service;
            tuva::Check(GetInterfaceNoThrow(*context().locator, client));
            tuva::Check(GetInterfaceNoThrow(*context().locator, service));
            // Both interfaces are at hand before either member changes, so a failed lookup above
            // leaves the pair as it was. The lookups also run without the lock.
            std::scoped_lock lock(generalLock_);
            tolkClient_ = std::move(client);
            service_ = std::move(service);
        });
    }

    // Calls run one at a time, so the lock is held while calling the portal and the callback.
    result_t AcquireQrCode(IQrCodeCallback* callback, std::uint32_t options) override {
        if (!callback) return tuva::eInvalidArgument;
        std::scoped_lock lock(generalLock_);
        TUVA_TRACE(tracer(), 700) << "AcquireQrCode";
        // Also false until OnStartup has succeeded, so an early call gets the static code.
        if (!HasNamedAccount()) {
            TUVA_TRACE(tracer(), 500) << "Tolk is not connected to Generic account";
            return DeliverStaticCode(*callback, tracer());
        }

        const result_t requested = AcquireDynamicQrCode(*callback, options);
        // The control now answers the callback, so the static code mustn't be delivered here as
        // well.
        if (Succeeded(requested)) return requested;
        TUVA_TRACE(tracer(), 500) << "AcquireDynamicQrCode failed with rc = " << requested;
        const result_t delivered = DeliverStaticCode(*callback, tracer());
        if (Failed(delivered)) {
            TUVA_TRACE(tracer(), 300) << "Can't request static qr-code with rc = " << delivered;
        }
        return delivered;
    }

private:
    bool HasNamedAccount() const {
        tolk::ConnectionStatus status{};
        tolk::AnonymousState state{};
        // The order matters: the client is tested before it's used, and each status is read only
        // after its call succeeded. A failed call is traced and counts as no named account.
        return tolkClient_ &&
               Succeeded(tuva::TraceFailure(tracer(), tolkClient_->GetConnectionStatus(status),
                                            "m_tolkClient->GetConnectionStatus(connectionStatus)")) &&
               status == tolk::ConnectionStatus::Connected &&
               Succeeded(tuva::TraceFailure(tracer(), tolkClient_->GetAnonymousState(state),
                                            "m_tolkClient->GetAnonymousState(anonymousState)")) &&
               state == tolk::AnonymousState::NamedAccount;
    }

    // Call only after HasNamedAccount returned true under the same lock. That proves that
    // tolkClient_ is set, and with it service_, which is used here without a null check.
    result_t AcquireDynamicQrCode(IQrCodeCallback& callback, std::uint32_t options) const {
        return Guarded([&] {
            const auto control = tuva::Make<QrCodeCallbackControl>(*context().locator, callback);
            bool completed = false;
            return service_->RequestQrCode(tolkClient_.get(), completed, control.get(), options);
        });
    }

    // Either both are set, or both are null.
    InterfacePtr<tolk::ITolkClient> tolkClient_;
    InterfacePtr<IQrCodeService> service_;
};

}  // namespace

// Outside the unnamed namespace, so package.cpp can link to it while the class stays local to this
// file.
extern const LogicRegistryRecord kQrCodeRequester = LogicRegistryRecord::Of<QrCodeRequesterImpl>();

}  // namespace bl::commerce
