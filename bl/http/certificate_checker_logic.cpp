// Asks the reputation network about a certificate: first by its ID, and with the whole chain only if the
// network requests it. Checks run concurrently on their callers' threads; `generalLock_` guards the cache.
#include <map>

#include "bl/core/logic.h"
#include "bl/http/certificate_checker.h"
#include "tuva/datetime.h"
#include "tuva/hex.h"
#include "tuva/text.h"
#include "windows_storage.h"

namespace bl::http {
namespace {

using namespace product_platform;
using tuva::CertificateReputation;
using tuva::result_t;
using tuva::trace::TraceStream;

using Service = tuva::ICertificateReputationService;
using Verdict = CertificateVerdict::Verdict;
using Reason = CertificateVerdict::Code;

// An entry exactly 300 seconds old still counts as fresh.
constexpr std::uint64_t kCacheLifetime = 300 * tuva::DateTime::kPerSecond;
// The answer when the service, a request to it or the chain lookup fails. Judge keeps this code
// out of the cache, so the next check asks again.
constexpr CertificateVerdict kUnavailable{.code = Reason::ServiceUnavailable};

// Derives from CertificateUrlInfo so that GetUrlInfo can fill the host, port and IP in place.
struct RequestData : CertificateUrlInfo {
    tuva::CertificateId id{};

    // Joins the bytes as hex with colons: 0xab, 0xff gives "ab:ff".
    tuva::string8_t IdText() const {
        tuva::string8_t text;
        for (const std::uint8_t& byte : id)
            text.append(text.empty() ? "" : ":").append(tuva::ToLowerHexString({&byte, 1}));
        return text;
    }
    // The IP isn't part of the key, so one verdict serves all addresses of a host.
    tuva::string8_t CacheKey() const { return host + ":" + tuva::ToString(port) + ":" + IdText(); }
};

TraceStream& operator<<(TraceStream& out, const RequestData& data) {
    return out << "[" << data.host << ":" << data.port << "]; id: [" << data.IdText() << "]; ip: [" << data.ip
               << "];";
}

TraceStream& operator<<(TraceStream& out, const CertificateVerdict& verdict) {
    // Indexed by the numeric code, so the order must match the enumerators of Code; the eight
    // names cover codes 0 to 7.
    constexpr const char* kReasons[] = {"Unspecified",  "CertificateRevoked", "FakeCertificate",
                                        "InvalidChain", "DomainNotMatch",     "InvalidPurpose",
                                        "InvalidTime",  "InvalidStructure"};
    const auto code = static_cast<std::uint32_t>(verdict.code);
    out << (verdict.verdict == Verdict::Trusted ? "Trusted" : "Untrusted") << " (";
    // ServiceUnavailable is the only higher code that is traced.
    return out << (code < std::size(kReasons) ? kReasons[code] : "ServiceUnavailable") << ")";
}

// Turns the network's verdict and code into ours. The last field is true only when the network
// gave a definite Trusted or Untrusted verdict.
CertificateVerdict Translate(const CertificateReputation& answer) {
    using enum Reason;
    constexpr Reason kReasons[] = {Unspecified,    InvalidChain,    InvalidStructure,   InvalidTime,
                                   InvalidTime,    FakeCertificate, CertificateRevoked, CertificateRevoked,
                                   DomainNotMatch, InvalidChain,    InvalidStructure,   InvalidChain,
                                   InvalidChain,   FakeCertificate, FakeCertificate};
    // Codes from 15 up lie beyond the table and become Unspecified.
    const Reason reason = answer.code < std::size(kReasons) ? kReasons[answer.code] : Unspecified;
    switch (answer.verdict) {
        case CertificateReputation::Verdict::Trusted:
            return {Verdict::Trusted, reason, true};
        case CertificateReputation::Verdict::Untrusted:
            return {Verdict::Untrusted, reason, true};
        case CertificateReputation::Verdict::Unknown:
            // These two codes count as Trusted even though the network's verdict is Unknown, and
            // they keep the reason FakeCertificate.
            if (answer.code == 13 || answer.code == 14) return {Verdict::Trusted, reason, false};
    }
    // Reached for Unknown with any other code, and for a verdict value outside the enumeration.
    return {Verdict::Untrusted, reason, false};
}

class CertificateCheckerLogic final
    : public Logic<CertificateCheckerLogic, ManagedByHost,
                   Serves<ICertificateChecker, updater::ICertificateValidator>> {
public:
    static constexpr tuva::ClassId kClassId{0x1B7409B0};
    static constexpr char kName[] = "CertificateCheckerLogic";
    using Logic::Logic;

    // Differs from CheckCertificateForHttpClient only in the service instance it asks. Both share
    // one cache, so a verdict obtained through one can answer the other.
    result_t CheckCertificate(ICertificateCheckRequest* request, CertificateVerdict& verdict) override {
        return CheckWith(general_, request, verdict);
    }
    result_t CheckCertificateForHttpClient(ICertificateCheckRequest* request,
                                           CertificateVerdict& verdict) override {
        return CheckWith(forHttpClient_, request, verdict);
    }

    // Consults the Windows storage alone, not the network or the cache. A chain that isn't trusted
    // gives sFalse instead of an error code, so callers must compare with sOk.
    result_t ValidateCertificateChain(std::string_view url, tuva::IObject*,
                                      const CertificateChain& chain) override {
        return Guarded([&] {
            const bool trusted = IsCertificateTrustedByWindowsStorage(
                tracer(), tuva::text::Cast<tuva::string16_t>(url), chain);
            TUVA_TRACE(tracer(), 700)
                << "updater::ValidateCertificateChain(" << url << "). Result is: " << trusted;
            return trusted ? tuva::sOk : tuva::sFalse;
        });
    }

private:
    // Looks its service up on first use, under its own mutex, so a slow lookup of one service
    // doesn't hold up the other. The returned reference stays valid without the lock because the
    // pointer isn't changed once set.
    struct Instance {
        Service& Get(tuva::IServiceLocator& locator) {
            std::scoped_lock lock(mutex);
            // If the lookup throws, the pointer stays empty and the next call tries again.
            if (!service) service = tuva::Get<Service>(locator, key);
            return *service;
        }

        // Must stay the first field, since general_ and forHttpClient_ set it by aggregate
        // initialisation.
        const std::uint32_t key;
        std::mutex mutex;
        tuva::InterfacePtr<Service> service;
    };

    struct CacheEntry {
        tuva::DateTime time;
        CertificateVerdict verdict;
    };

    // If Judge or the service lookup throws, the caller's verdict stays unchanged and the
    // exception becomes the result code.
    result_t CheckWith(Instance& instance, ICertificateCheckRequest* request, CertificateVerdict& verdict) {
        if (!request) return tuva::eInvalidArgument;
        return Guarded([&] { verdict = Judge(instance.Get(*context().locator), *request); });
    }

    CertificateVerdict Judge(Service& service, ICertificateCheckRequest& request) {
        RequestData data;
        try {
            // Check throws on a failed result, so one handler covers both calls. The caller then
            // gets a verdict with its own code, not an error.
            tuva::Check(request.GetCertificateHash(data.id));
            tuva::Check(request.GetUrlInfo(data));
        } catch (const tuva::Exception&) {
            const result_t result = tuva::handle_current_exception(tracer());
            TUVA_TRACE(tracer(), 700)
                << "Failed to get certificate information, rc = " << tuva::trace::WriteHex32{Code(result)};
            return {.code = Reason::CannotRetrieveCertificateData};
        }
        // Tested before the cache, so a cached verdict isn't used while the service reports a
        // non-zero status.
        if (const std::uint32_t status = service.GetStatus()) {
            TUVA_TRACE(tracer(), 700) << "Certificate service not available. result is " << status;
            return kUnavailable;
        }
        TUVA_TRACE(tracer(), 700) << "CheckCertificate: host [" << data.host << ":" << data.port << "]";
        const tuva::string8_t key = data.CacheKey();
        // Only a Trusted entry saves a request. Any other verdict is asked for again, so an
        // improved one is noticed at once.
        if (const auto cached = FindFresh(key); cached && cached->verdict == Verdict::Trusted) {
            TUVA_TRACE(tracer(), 700) << "Certificate " << data << " cached verdict: " << *cached;
            return *cached;
        }
        // No lock is held during the requests. Two threads may therefore check the same key at
        // once, and the later one to finish sets the entry.
        const CertificateVerdict verdict = CheckInTwoSteps(service, request, data);
        TUVA_TRACE(tracer(), 700) << "Certificate " << data << " verdict: " << verdict;
        if (verdict.code != Reason::ServiceUnavailable) {
            std::scoped_lock lock(generalLock_);
            // Untrusted verdicts are stored too, which replaces an earlier Trusted entry for the
            // same key.
            cache_[key] = {tuva::DateTime::Now(), verdict};
        }
        return verdict;
    }

    // Returns a copy, because another thread may overwrite the entry once the lock is released.
    std::optional<CertificateVerdict> FindFresh(const tuva::string8_t& key) {
        std::scoped_lock lock(generalLock_);
        const auto found = cache_.find(key);
        if (found == cache_.end()) return std::nullopt;
        CacheEntry& entry = found->second;
        const auto now = tuva::DateTime::Now();
        // Written back to the entry so that its lifetime runs on from the new clock. An entry
        // stored at 1000 s and read at 400 s is moved to 400 and is fresh until 700; with a mere
        // local correction it would stay fresh until 1300.
        entry.time = std::min(entry.time, now);  // the clock may have been set back
        return now.ticks() - entry.time.ticks() <= kCacheLifetime ? std::optional(entry.verdict)
                                                                  : std::nullopt;
    }

    CertificateVerdict CheckInTwoSteps(Service& service, ICertificateCheckRequest& request,
                                       const RequestData& data) {
        TUVA_TRACE(tracer(), 700) << "Starting general 2-steps certificate check for " << data;
        const auto port = static_cast<std::uint16_t>(data.port);
        CertificateReputation answer;
        // The service call is an argument, so it has finished and filled `answer`, captured by
        // reference, before the trace reads it.
        const auto answered = [&](const char* question, result_t result) {
            TUVA_TRACE(tracer(), 700)
                << "ZEPH " << question << "() verdict: " << static_cast<std::uint32_t>(answer.verdict)
                << ", code: " << answer.code << ", rc = " << result;
            return Succeeded(result);
        };
        if (!answered("CheckById", service.CheckById(data.host, data.ip, port, data.id, answer)))
            return kUnavailable;
        // Any answer other than Unknown with kSendChain is final.
        if (answer.verdict != CertificateReputation::Verdict::Unknown ||
            answer.code != CertificateReputation::kSendChain)
            return Translate(answer);

        CertificateChain chain;
        if (const result_t result = request.GetCertificateChain(chain); Failed(result)) {
            TUVA_TRACE(tracer(), 700)
                << "Failed to get certificate chain, treat as service unavailable, rc = " << result;
            // Counts as unavailable, so this outcome isn't cached.
            return kUnavailable;
        }
        // The second answer is final, even if it asks for the chain again. If this request fails,
        // the first answer isn't used either.
        return answered("CheckByRawData", service.CheckByRawData(data.host, data.ip, port, chain, answer))
                   ? Translate(answer)
                   : kUnavailable;
    }

    Instance general_{Service::kGeneralKey}, forHttpClient_{Service::kHttpClientKey};
    std::map<tuva::string8_t, CacheEntry> cache_;
};

}  // namespace

// A const at namespace scope has internal linkage by default; extern makes the record visible to
// other source files.
extern const LogicRegistryRecord kCertificateCheckerLogic =
    LogicRegistryRecord::Of<CertificateCheckerLogic>();

}  // namespace bl::http
