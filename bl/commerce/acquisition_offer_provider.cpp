// Requests offers if prices may be shown, and caches the answers.
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/features/feature_flags.h"
#include "bl/portal/registration.h"
#include "bl/product/locale_parts.h"
#include "bl/product/rebranding.h"
#include "bl/product/url_template.h"
#include "offers.h"
#include "requester.h"
#include "tuva/host/environment.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::commerce {
namespace {

using namespace product_platform;
using tuva::DateTime;
using tuva::result_t;
using tuva::string8_t;

constexpr std::uint32_t kDefaultCachePeriodSec = 24 * 60 * 60;

// Kind is Purchase or Renewal.
template <class Kind>
class OfferSource {
public:
    using Params = typename Kind::Params;
    using Response = GetOfferResponseProto;
    using Payload = OfferData;
    static constexpr std::string_view kName = Kind::kName;
    static constexpr DateForm kDateForm = DateForm::Ticks;

    OfferSource(tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : locator_(locator),
          tracer_(tracer),
          cache_(*tuva::Get<IBlPersistentStorage>(locator), {kCacheSection, Kind::kCacheName}) {}

    std::optional<OfferData> GetFromCache(const Params& params) {
        const Cache cache = ValidateCache();
        std::vector<const Response*> suitable;
        for (auto item = cache.items.rbegin(); item != cache.items.rend(); ++item)
            if (item->requestParams.constraints == params.constraints) suitable.push_back(&item->response);
        if (!suitable.empty()) return Kind::FindInCache(suitable, params, tracer_);
        TUVA_TRACE(tracer_, 700) << "No suitable cache items, aborting cache processing";
        return std::nullopt;
    }

    tolk::RestRequest BuildRequest(const Params& params) const {
        tolk::RestRequest request = MakeRestRequest(locator_, kOfferEndpoint, Kind::kPath);
        Kind::AddQuery(request, params);
        return request;
    }

    OfferData UpdateCacheAndGetPayload(std::optional<Response> response, const tolk::RestHeaders&,
                                       const Params& params) {
        if (!response) throw tuva::ResultCodeException(tuva::eUnexpected, u"The answer has no body");
        OfferData data = Kind::BuildOfferPayload(*response, params, tracer_);
        if (!HasKnownTerms(*response)) return data;  // don't cache unknown terms of unrequested products

        std::scoped_lock lock(cache_);
        Cache cache = cache_;
        cache.items.push_back({std::move(*response), params, DateTime::Now()});
        cache_ = cache;
        return data;
    }

private:
    using Cache = typename Kind::Cache;

    // Returns the valid entries, and drops others.
    Cache ValidateCache() {
        const std::uint32_t periodSec = GetCachePeriodSec();
        std::scoped_lock lock(cache_);
        Cache cache = cache_;
        const std::size_t count = cache.items.size();
        TUVA_TRACE(tracer_, 700) << "Validate cache: initial cache items count = " << count;
        if (count != 0) {
            const DateTime now = DateTime::Now();
            TUVA_TRACE(tracer_, 700) << "Validate cache: , current date = " << now
                                     << ", cache valid period = " << periodSec << " (sec)";
            std::erase_if(cache.items,
                          [&](const auto& item) { return !IsCacheItemValid(item, periodSec, now); });
        }
        TUVA_TRACE(tracer_, 700) << "Validate cache: actual cache items count = " << cache.items.size();
        if (cache.items.size() != count) cache_ = cache;
        return cache;
    }

    bool IsCacheItemValid(const auto& item, std::uint32_t periodSec, DateTime now) const {
        if (HasExpired(item.date, periodSec, now)) {
            TUVA_TRACE(tracer_, 700) << "Cache item not valid because it expired: cache item date = "
                                     << item.date;
            return false;
        }
        if (!HasRelevantPrices(item.response, now)) {
            TUVA_TRACE(tracer_, 700)
                << "Cache item not valid because there are offers with irrelevant prices";
            return false;
        }
        return HasKnownTerms(item.response);
    }

    std::uint32_t GetCachePeriodSec() const {
        const std::uint32_t seconds = tuva::GetEnvironmentValue(
            tuva::TryGet<tuva::IEnvironment>(locator_).get(), u"%OfferCacheExpirationPeriodInSec%");
        return seconds != 0 ? seconds : kDefaultCachePeriodSec;
    }

    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    PersistentParam<Cache> cache_;
};

using PurchaseOfferRequester = BaseRequester<OfferSource<Purchase>>;
using RenewalOfferRequester = BaseRequester<OfferSource<Renewal>>;

// Returns empty texts if `LocaleParts` can't split `locale`.
std::pair<string8_t, string8_t> GetRegionAndLanguage(std::string_view locale) {
    if (locale.empty()) return {};
    const LocaleParts parts(locale);  // if `locale` can't be split, it becomes the language
    const auto isSmall = [](char c) { return c >= 'a' && c <= 'z'; };
    if (parts.language.size() != 2 || !std::ranges::all_of(parts.language, isSmall)) return {};
    return {parts.region.empty() && parts.language == "en" ? "int" : parts.region, parts.language};
}

class AcquisitionOfferProvider final
    : public Logic<AcquisitionOfferProvider, ManagedByHost,
                   Requires<IFeatureFlags, IParamResolver, ITolkRegistration>, Uses<tuva::IEnvironment>,
                   Serves<IAcquisitionOfferConfigurator>, Publishes<IAcquisitionOfferProvider>> {
public:
    static constexpr tuva::ClassId kClassId = kAcquisitionOfferProviderClass;
    static constexpr char kName[] = "AcquisitionOfferProvider.v2";
    using Logic::Logic;

    result_t SetPurchaseLinkParameter(std::u16string_view variable) override {
        return Set(purchaseLinkParameter_, variable);
    }
    result_t SetRenewalLinkParameter(std::u16string_view variable) override {
        return Set(renewalLinkParameter_, variable);
    }

    result_t IsOfferRequestAllowed(AcquisitionOfferType type) override {
        bool allowed = false;
        std::ignore = Guarded([&] { allowed = IsAllowed(type); });
        return allowed ? tuva::sOk : tuva::sFalse;
    }

    result_t RequestPurchaseOffer(const tuva::vector_t<std::uint32_t>& productCodes,
                                  OptionalText applicationId, OptionalText region, OptionalText language,
                                  std::string_view estore, std::string_view country, std::string_view siteId,
                                  IRequestCallback<OfferData>* callback, RequestHandle& handle) override {
        return Guarded([&] {
            CheckAllowed(AcquisitionOfferType::Purchase);
            const auto [ownRegion, ownLanguage] = GetRegionAndLanguage(GetLocale());
            const purchase::RequestConstraints constraints{
                applicationId ? string8_t(*applicationId) : GetApplicationId(),
                string8_t(region.value_or(ownRegion)),
                string8_t(language.value_or(ownLanguage)),
                string8_t(estore),
                string8_t(country),
                string8_t(siteId)};
            RequestOffer(purchases_, {constraints, productCodes}, callback, handle);
        });
    }

    result_t RequestRenewalOffer(std::string_view targetTier, bool segmentationOfferExpected,
                                 std::string_view country, std::string_view siteId,
                                 IRequestCallback<OfferData>* callback, RequestHandle& handle) override {
        return Guarded([&] {
            CheckAllowed(AcquisitionOfferType::Renewal);
            const auto [region, language] = GetRegionAndLanguage(GetLocale());
            const renewal::RequestConstraints constraints{GetApplicationId(),
                                                          region,
                                                          language,
                                                          string8_t(targetTier),
                                                          segmentationOfferExpected,
                                                          string8_t(country),
                                                          string8_t(siteId)};
            RequestOffer(renewals_, {constraints}, callback, handle);
        });
    }

private:
    template <class Requester>
    static void RequestOffer(Requester& requester, const typename Requester::Params& params,
                             IRequestCallback<OfferData>* callback, RequestHandle& handle) {
        TUVA_TRACE(requester.tracer(), 700) << "RequestOffer " << params;
        requester.Request(params, callback, handle);
    }

    result_t Set(tuva::string16_t& parameter, std::u16string_view variable) {
        std::scoped_lock lock(generalLock_);
        return Guarded([&] { parameter = variable; });
    }

    void CheckAllowed(AcquisitionOfferType type) {
        if (!IsAllowed(type))
            throw tuva::ResultCodeException(tuva::eNotSupported, u"Requests are not allowed");
    }

    bool IsAllowed(AcquisitionOfferType type) {
        if (const char* const obstacle = FindObstacle(type)) {
            TUVA_TRACE(tracer(), 700) << "Requests NOT allowed: " << obstacle;
            return false;
        }
        TUVA_TRACE(tracer(), 700) << "Requests allowed";
        return true;
    }

    const char* FindObstacle(AcquisitionOfferType type) {
        if (!IsFeatureFlagEnabled(&Get<IFeatureFlags>(), "bl.AcquisitionOfferV2", tracer()))
            return "feature disabled";
        if (DoesRebrandingHidePrices()) return "disabled by rebranding";
        tuva::IEnvironment* const environment = Find<tuva::IEnvironment>();
        if (tuva::GetEnvironmentString(environment, u"%EnablePriceShowing%", u"1") == u"0")
            return "disabled by ZIVA (EnablePriceShowing)";
        if (tuva::GetEnvironmentString(environment, GetLinkParameter(type), u"0") == u"1")
            return "disabled by ZIVA (lic buy/renew link specified)";
        return nullptr;
    }

    bool DoesRebrandingHidePrices() const {
        tuva::InterfacePtr<IRebrandingProvider> rebrandingProvider;
        RebrandingConfiguration rebrandingConfig;
        return Succeeded(
                   tuva::TraceFailure(tracer(), GetInterfaceNoThrow(*context().locator, rebrandingProvider),
                                      "tuva::GetInterface(GetServiceLocator(), rebrandingProvider.Ref())")) &&
               Succeeded(
                   TUVA_TRY(tracer(), rebrandingProvider->GetRebrandingConfiguration(rebrandingConfig))) &&
               rebrandingConfig.hidePrices;
    }

    tuva::string16_t GetLinkParameter(AcquisitionOfferType type) {
        std::scoped_lock lock(generalLock_);
        return type == AcquisitionOfferType::Purchase ? purchaseLinkParameter_ : renewalLinkParameter_;
    }

    string8_t GetLocale() { return tuva::GetEnvironmentString(Find<tuva::IEnvironment>(), "%Localization%"); }

    string8_t GetApplicationId() {
        tuva::string16_t wide;
        tuva::Check(Get<IParamResolver>().ResolveParameter(u"ApplicationType", wide));
        string8_t narrow;
        tuva::Check(tuva::text::WideToMultibyte(wide, narrow));
        return narrow;
    }

    tuva::string16_t purchaseLinkParameter_, renewalLinkParameter_;
    PurchaseOfferRequester purchases_{*this};
    RenewalOfferRequester renewals_{*this};
};

}  // namespace

extern const LogicRegistryRecord kAcquisitionOfferProvider =
    LogicRegistryRecord::Of<AcquisitionOfferProvider>();

}  // namespace bl::commerce
