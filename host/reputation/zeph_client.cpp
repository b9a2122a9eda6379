/*
 * Plays the reputation network and its client: availability, the current segment and verdicts on
 * certificates. The state of the network lives in `Network`, which comes from the host's world,
 * and its mutex also guards this client's log. A setter changes the state under that lock and
 * queues the notification, which a pool thread delivers to the subscribers. Certificate checks
 * meet in `Ask`, which refuses to answer unless the network is available and the agreement is
 * accepted.
 */
#include "host/reputation/zeph_client.h"

#include "bl/agreements/acceptance_statistic.h"
#include "bl/agreements/agreements_service.h"
#include "bl/vpn_features/product_facts.h"
#include "host/framework/call.h"
#include "host/process/host.h"
#include "tuva/letter_case.h"
#include "winapi/certificates.h"
#include "winapi/crypto.h"

namespace host {
namespace {

using tuva::CertificateReputation;
using tuva::result_t;

constexpr tuva::SerId kAdditionalInfo[] = {licensing::agreements::AgreementAcceptanceStatistic::kSerId,
                                           ProductFacts::kSerId};

tuva::CertificateId IdOf(std::span<const std::uint8_t> certificate) {
    tuva::CertificateId id;
    // Goes in as the room available and comes back as the length written. SHA-1 needs 20 bytes,
    // and the call fails if the identifier is smaller.
    winapi::DWORD size = id.size();
    tuva::Check(winapi::CryptHashCertificate(0, winapi::CALG_SHA1, 0, certificate.data(), certificate.size(),
                                             id.data(), &size) != 0);
    return id;
}

}  // namespace

// Certificates are keyed by the host name in lower case together with the certificate's hash, so
// one certificate can have different verdicts on different hosts.
struct ZephClient::Network {
    std::mutex mutex;
    bool available = true;
    tuva::ZephSegment segment{"global"};
    std::map<std::pair<tuva::string8_t, tuva::CertificateId>, CertificateReputation> certificates;
};

ZephClient::ZephClient(Host& host) : locator_(*host.locator), network_(host.world.Get<Network>()) {
    tuva::Check(host.pools->CreateThreadPool({}, pool_));
}

void ZephClient::Start(tuva::ZephClientSettings settings) {
    {
        // The lock covers only the log, and is released before the product's cache is called
        // below.
        std::scoped_lock lock(network_.mutex);
        log_.settings = std::move(settings);
    }
    additionalInfoCache_ = tuva::TryGet<product_platform::IZephAdditionalInfoCache>(locator_);
    if (additionalInfoCache_) std::ignore = additionalInfoCache_->UpdateCache();  // fails during an upgrade
}

void ZephClient::Stop() {
    // Empties the member before using the cache, so a second `Stop`, or one without a cache, does
    // nothing.
    if (const auto cache = std::exchange(additionalInfoCache_, {})) std::ignore = cache->ResetCache();
}

ZephClient::Log ZephClient::log() const {
    std::scoped_lock lock(network_.mutex);
    return log_;
}

// Requires `network_.mutex` to be locked, so that subscribers are notified in the order of the changes.
void ZephClient::Tell(std::function<void()> tell) {
    // The function runs later on another thread, so it must own copies of the values it reports,
    // as the captures of both callers do.
    tuva::Check(pool_->AddTask(tuva::Make<Call>(std::move(tell)).get()));
}

// --- State --------------------------------------------------------------------------------------------

void ZephClient::SetAvailable(bool available) {
    std::scoped_lock lock(network_.mutex);
    // Setting the same value again notifies nobody.
    if (std::exchange(network_.available, available) == available) return;
    Tell([this, available] {
        // The agreement is looked up when the task runs, outside the lock. Switching the network
        // on without an accepted agreement therefore reports false to both kinds of subscribers.
        const bool usable = available && IsAllowed();
        availabilitySinks_.Fire(&tuva::IZephAvailabilityEvents::OnAvailableStateChanged, usable);
        pingSinks_.Fire(&tuva::IZephPingEvents::OnPingFinished, usable);
    });
}

bool ZephClient::IsAllowed() const {
    const auto agreements = tuva::TryGet<bl::agreements::IAgreementsService>(locator_);
    // Only `sOk` counts as accepted: another success code, or a missing agreements service, means
    // no.
    return agreements && agreements->IsAgreementAccepted(bl::agreements::kZeph) == tuva::sOk;
}

std::uint32_t ZephClient::GetStatus() {
    // Looked up before locking, so the product's service isn't called with the mutex held. The
    // status is 0 when the network can be used and 1 otherwise.
    const bool allowed = IsAllowed();
    std::scoped_lock lock(network_.mutex);
    return allowed && network_.available ? 0 : 1;
}

result_t ZephClient::Subscribe(tuva::IObject* sink) {
    if (!sink) return tuva::eInvalidArgument;
    // Stays the result if the object supports neither kind of events. An object with both is
    // subscribed to both, and the result of the ping subscription is returned.
    result_t result = tuva::eInterfaceNotSupported;
    const tuva::InterfacePtr object(sink);
    if (const auto events = object.As<tuva::IZephAvailabilityEvents>())
        result = availabilitySinks_.Subscribe(events.get());
    if (const auto events = object.As<tuva::IZephPingEvents>()) result = pingSinks_.Subscribe(events.get());
    return result;
}

result_t ZephClient::Unsubscribe(tuva::IObject* sink) {
    if (!sink) return tuva::eInvalidArgument;
    // Returned unchanged for an object that has neither interface.
    result_t result = tuva::eNotFound;
    const tuva::InterfacePtr object(sink);
    if (const auto events = object.As<tuva::IZephAvailabilityEvents>())
        result = availabilitySinks_.Unsubscribe(events.get());
    if (const auto events = object.As<tuva::IZephPingEvents>()) result = pingSinks_.Unsubscribe(events.get());
    return result;
}

result_t ZephClient::SetBackgroundActivity(bool allowed) {
    std::scoped_lock lock(network_.mutex);
    log_.backgroundActivity = allowed;
    return tuva::sOk;
}

result_t ZephClient::OnNetworkSettingsChanged() {
    std::scoped_lock lock(network_.mutex);
    ++log_.networkChanges;
    return tuva::sOk;
}

// --- Segments -----------------------------------------------------------------------------------------

void ZephClient::SetSegment(const tuva::ZephSegment& segment) {
    std::scoped_lock lock(network_.mutex);
    if (network_.segment == segment) return;
    // Subscribers get both ends of the switch: going from global to north sends global as `before`
    // and north as `now`. The exchange stores the new segment while it fetches the old one.
    Tell([this, before = std::optional(std::exchange(network_.segment, segment)),
          now = std::optional(segment)] { Fire(&tuva::IZephSegmentEvents::OnSegmentSwitched, before, now); });
}

result_t ZephClient::GetSegment(tuva::ZephSegment& segment) {
    return tuva::Guarded(nullptr, [&] {
        std::scoped_lock lock(network_.mutex);
        segment = network_.segment;
    });
}

// --- Certificates -------------------------------------------------------------------------------------

void ZephClient::SetReputation(std::string_view host, std::span<const std::uint8_t> certificate,
                               CertificateReputation reputation) {
    // Hashed before locking. The host name is lowered in the same way as in `Ask`, so an entry for
    // "A.Example" is found for "a.example"; a second call for the same pair replaces the first.
    const tuva::CertificateId id = IdOf(certificate);
    std::scoped_lock lock(network_.mutex);
    network_.certificates[{tuva::text::ToLowerAscii(host), id}] = reputation;
}

result_t ZephClient::CheckById(std::string_view host, std::string_view, std::uint16_t,
                               const tuva::CertificateId& id, CertificateReputation& answer) {
    // An unknown certificate is answered with `kSendChain`, as only its hash was given;
    // `CheckByRawData` has the chain itself and uses 0.
    return tuva::Guarded(nullptr, [&] { return Ask(host, id, CertificateReputation::kSendChain, answer); });
}

result_t ZephClient::CheckByRawData(std::string_view host, std::string_view, std::uint16_t,
                                    const tuva::vector_t<tuva::vector_t<std::uint8_t>>& chain,
                                    CertificateReputation& answer) {
    // Must come before `front()`, which has no meaning for an empty chain. Only the first
    // certificate decides the verdict.
    if (chain.empty()) return tuva::eInvalidArgument;
    return tuva::Guarded(nullptr, [&] { return Ask(host, IdOf(chain.front()), 0, answer); });
}

result_t ZephClient::Ask(std::string_view host, const tuva::CertificateId& id, std::uint32_t codeOfUnknown,
                         CertificateReputation& answer) {
    if (GetStatus() != 0) return tuva::eNotReady;
    // Collected before locking, since the provider is called for each type.
    decltype(Log::additionalInfo) additionalInfo;
    if (const auto provider = tuva::TryGet<IZephAdditionalInfoProvider>(locator_)) {
        // Indexing creates the entry before the provider fills it, so a failed type is erased
        // again and the log holds only types that were delivered.
        for (const tuva::SerId type : kAdditionalInfo)
            if (provider->GetAdditionalInfo(type, additionalInfo[type]) != tuva::sOk)
                additionalInfo.erase(type);
    }
    std::scoped_lock lock(network_.mutex);
    ++log_.requests;
    // Replaces what the previous request left, while `requests` keeps counting. Refused requests
    // change neither.
    log_.additionalInfo = std::move(additionalInfo);
    const auto known = network_.certificates.find({tuva::text::ToLowerAscii(host), id});
    answer =
        known != network_.certificates.end() ? known->second : CertificateReputation{.code = codeOfUnknown};
    return tuva::sOk;
}

}  // namespace host
