// Creates the simulated portal's QR codes, which contain a URL with the account's user ID.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "tuva/host/portal_qr_code.h"

namespace host {

class Host;
class PortalClient;

class QrCodeService final : public tuva::Implements<IQrCodeService> {
public:
    explicit QrCodeService(Host& host);

    tuva::result_t RequestQrCode(tolk::ITolkClient* client, bool& completed, IQrCodeReceiver* receiver,
                                 std::uint32_t options) override;

    // Cancels waiting requests and rejects new ones. Returns after all receivers are released.
    void Close();

    enum class Mood { Answers, RefusesAtOnce, FailsLater };
    std::atomic<Mood> mood = Mood::Answers;  // set by tests

private:
    PortalClient& client_;
    std::mutex mutex_;
    bool closed_ = false;
    std::vector<tuva::InterfacePtr<tolk::IOperationController>> requests_;
};

}  // namespace host
