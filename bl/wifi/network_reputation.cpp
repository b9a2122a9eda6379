/*
 * Asks the reputation network about a connection and reduces the answer to the verdict and flaws
 * used for a rating. RequestZephReputation lets Ask send the request and wait, then passes the
 * response to Read. The answer arrives in a callback object on the client's thread, and Ask takes
 * it from there after the operation has ended. Errors become a result code on the way, so the
 * caller gets a reputation that isn't available instead of an exception.
 */
#include "network_reputation.h"

#include "bl/core/product_info.h"
#include "bl/core/serialization.h"
#include "bl/wifi/printable_name.h"
#include "network_environment.h"

namespace bl::wifi {
namespace {

using tuva::result_t;
using Response = tuva::WiFiNetworkReputationResponse;

constexpr std::uint32_t kTimeoutMs = 5000;
constexpr std::uint32_t kRequestOptions = 1;

// The result holds a pointer to `record`, so it must be used while the record exists, as within
// one trace statement.
template <class Record>
product_platform::Formatted Format(const Record& record) {
    return {{&record, &tuva::DescriptorOf<Record>()}};
}

// Written on the client's thread, and read only after waiting for the operation.
class ZephWifiReputationCompletionCallback final
    : public tuva::Implements<tuva::IZephWifiReputationCallback> {
public:
    explicit ZephWifiReputationCompletionCallback(tuva::IServiceLocator& locator)
        : tracer_(tuva::Get<tuva::ITracer>(locator)) {
        TUVA_TRACE(tracer_.get(), 700) << kName << this << "] created";
    }

    result_t OperationCompleted(const Response& answer) override {
        TUVA_TRACE(tracer_.get(), 700) << kName << this << "]::OperationCompleted = " << Format(answer);
        // Copying the lists can throw. Guarded turns that into a failed status, so a half-copied
        // response isn't used.
        status = tuva::Guarded(tracer_.get(), [&] { response = answer; });
        return tuva::sOk;
    }

    result_t OperationFailed(result_t error) override {
        TUVA_TRACE(tracer_.get(), 700) << kName << this << "]::OperationFailed, error = " << error;
        status = error;
        return tuva::sOk;
    }

    // Starts as an error, so an operation that ends without calling the callback doesn't pass for
    // an answer.
    result_t status = tuva::eUnspecifiedError;
    Response response;

private:
    static constexpr char kName[] = "ZephWifiReputationCompletionCallback[";

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

result_t Ask(tuva::IServiceLocator& locator, const WlanConnectionInfo& connection, Response& response) {
    // Gathering this data happens before the wait, so it doesn't count towards the timeout.
    const auto request = MakeReputationRequest(locator, connection);
    TUVA_TRACE(tuva::ModuleTracer(), 700) << "WiFiNetworkReputationRequest = " << Format(request);
    const bool unlimited =
        product_info::GetProductInfo().GetUInt32(u"ZephWifiReputationInfiniteTimeout", 0) != 0;
    const auto callback = tuva::Make<ZephWifiReputationCompletionCallback>(locator);

    tuva::InterfacePtr<tuva::IZephWifiReputation> client;
    tuva::Check(tuva::GetInterfaceNoThrow(locator, client));
    tuva::InterfacePtr<tuva::IZephOperation> operation;
    tuva::Check(client->SendRequest(request, kRequestOptions, callback.get(), operation));
    // After a timeout the callback may still be running. Cancelling and waiting once more makes
    // sure that nobody writes `status` and `response` while they are read below. An answer that
    // came in before the cancellation still counts.
    if (Failed(unlimited ? operation->Wait() : operation->WaitFor(kTimeoutMs))) {
        operation->Cancel();
        // If even this wait fails, Check throws and the callback's fields stay unread.
        tuva::Check(operation->Wait());
    }
    if (Succeeded(callback->status)) response = callback->response;
    return callback->status;
}

// Skips all other flaws, and unknown numbers, which newer servers may send.
std::optional<WlanSecurityFlaw> FlawOf(std::uint32_t number) {
    switch (number) {
        case 2:
            return WlanSecurityFlaw::PublicNetwork;
        case 3:
            return WlanSecurityFlaw::PopularSSID;
        default:
            return std::nullopt;
    }
}

ZephReputation Read(const Response& response) {
    // Numbers beyond the known range become 0, so the cast to WlanSecuringType gives Unknown for
    // them.
    const std::uint32_t category = response.networkCategory, security = response.networkSecurity;
    ZephReputation reputation{
        .available = true,
        .overrides = (response.flags & Response::kOverride) != 0,
        .category = category <= Response::kFurther ? category : 0,
        .securingType = WlanSecuringType{security <= Response::kUnsecure ? security : 0}};
    // Keeps the server's order: 1, 3, 2 gives PopularSSID, PublicNetwork. A list with just 1
    // leaves no flaws, so the verdict isn't loud, whereas an empty list doesn't prevent a loud
    // verdict.
    for (const std::uint32_t number : response.networkSecurityList)
        if (const auto flaw = FlawOf(number)) reputation.flaws.push_back(*flaw);
    // A verdict that is based only on skipped flaws doesn't count.
    reputation.loud = !(response.flags & Response::kNoVerdict) &&
                      (response.networkSecurityList.empty() || !reputation.flaws.empty());
    return reputation;
}

}  // namespace

ZephReputation RequestZephReputation(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                     const WlanConnectionInfo& connection) {
    Response response;
    ZephReputation reputation;
    // Exceptions from Ask and the status that it returns both arrive in `result`.
    result_t result = tuva::Guarded(tracer, [&] { return Ask(locator, connection, response); });
    if (Failed(result)) {
        TUVA_TRACE(tuva::ModuleTracer(), 300) << "Failed to send network reputation request: " << result;
    } else {
        reputation = Read(response);
        // An answer without a verdict is still available. The difference between sFalse and sOk
        // shows up only in the trace.
        result = response.flags & Response::kNoVerdict ? tuva::sFalse : tuva::sOk;
    }
    TUVA_TRACE(tracer, 700) << (reputation.available ? "Successfully" : "Could not")
                            << " get wlan reputation from zeph: result = " << result;
    if (!reputation.available) return reputation;
    TUVA_TRACE(tracer, 700) << "Zeph reputation for {" << PrintableName(SsidToText(connection))
                            << "}: network type = " << reputation.category
                            << " securing type = " << static_cast<std::uint32_t>(reputation.securingType)
                            << " isLoud - " << (reputation.loud ? "true" : "false")
                            << " raw zeph security flaws: " << ListCodes(response.networkSecurityList)
                            << " security flaws: " << ListCodes(reputation.flaws);
    return reputation;
}

}  // namespace bl::wifi
