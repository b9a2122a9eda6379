/*
 * Answers a request for a QR code in two steps: it checks the arguments and queues an operation on
 * the portal client, and that operation later builds the code and calls the receiver. The
 * operations are kept in a list under a mutex, through which `Close` finds the ones it has to
 * cancel.
 */
#include "host/commerce/qr_code_service.h"

#include <qrencode.h>

#include "host/portal/portal_client.h"
#include "host/process/host.h"

namespace host {
namespace {

using tuva::result_t;

constexpr char kAccountAddress[] = "https://my.norvane.example/mobile?user=";
constexpr std::uint32_t kValidity = 600;

QrCode MakeAccountCode(tolk::ITolkClient& client) {
    tuva::string8_t userId;
    tuva::Check(client.GetUserId(userId));
    // Version 0 lets the library pick the size that fits the address, so the width depends on the
    // length of the user ID.
    const std::unique_ptr<QRcode, decltype(&QRcode_free)> symbol(
        QRcode_encodeString8bit((kAccountAddress + userId).c_str(), 0, QR_ECLEVEL_M), QRcode_free);
    tuva::Check(symbol != nullptr);

    QrCode code{.size = static_cast<std::uint32_t>(symbol->width), .validity = kValidity};
    for (const std::uint8_t module : std::span(symbol->data, code.size * code.size))
        code.modules.push_back(module & 1);  // bit 0 is the color
    return code;
}

}  // namespace

QrCodeService::QrCodeService(Host& host) : client_(host.Get<PortalClient>()) {}

result_t QrCodeService::RequestQrCode(tolk::ITolkClient* client, bool& completed, IQrCodeReceiver* receiver,
                                      std::uint32_t) {
    completed = false;
    if (client != &client_ || !receiver) return tuva::eInvalidArgument;
    // Read once, so a request keeps its mood even if a test changes it before the answer.
    const Mood now = mood;
    if (now == Mood::RefusesAtOnce) return tuva::eNotReady;

    const auto answer = [client, now, receiver = tuva::InterfacePtr(receiver)] {
        QrCode code;
        const result_t made =
            now == Mood::FailsLater
                ? tuva::eNetworkError
                : tuva::Guarded(tuva::ModuleTracer(), [&] { code = MakeAccountCode(*client); });
        std::ignore = Failed(made) ? receiver->OnQrCodeFailed(made) : receiver->OnQrCode(code);
    };
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        std::scoped_lock lock(mutex_);  // `Close` must not miss the request, which `Operate` only queues
        if (closed_) return tuva::eOperationCancelled;
        std::erase_if(requests_, [](const auto& request) { return !request->IsRunning(); });
        // Makes room before the operation is queued. If `push_back` ran out of memory afterwards,
        // an operation would be under way that `Close` doesn't know of.
        requests_.reserve(requests_.size() + 1);
        requests_.push_back(client_.Operate(answer));
        return tuva::sOk;
    });
}

void QrCodeService::Close() {
    std::unique_lock lock(mutex_);
    closed_ = true;
    const auto requests = std::exchange(requests_, {});
    // Unlocks before the wait, because a receiver that asks for another code during its answer
    // needs this mutex, and the two would wait for each other.
    lock.unlock();
    for (const auto& request : requests) std::ignore = request->Cancel();
    if (!requests.empty()) client_.AwaitEvents();  // wait for an answer in progress
}

}  // namespace host
