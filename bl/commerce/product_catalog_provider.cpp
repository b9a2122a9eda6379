// Caches the server's last catalog for as long as the server allows, and returns what is valid now.
#include <charconv>

#include "bl/commerce/product_catalog.h"
#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "bl/portal/registration.h"
#include "bl/product/locale_parts.h"
#include "records.h"
#include "requester.h"
#include "tuva/host/environment.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::commerce {
namespace {

using namespace product_platform;
using namespace catalog;
using tuva::DateTime;
using tuva::result_t;

// If periods overlap, the first active one in the server's order wins. The pointer leads into
// `acquisition`, so it's valid only while that object lives unchanged. Null means that no period
// covers `now`.
const SaleItemsScheduleProto* FindActivePeriod(const AcquisitionProto& acquisition, DateTime now) {
    for (const SaleItemsScheduleProto& period : acquisition.saleitems_schedule)
        if (IsActive(period.date_from, period.date_to, now)) return &period;
    return nullptr;
}

CatalogSchedule ToSchedule(const SaleItemsScheduleProto& period, DateTime now) {
    CatalogSchedule schedule{period.date_from, period.date_to, period.estore};
    for (const ProductProto& product : period.products)  // unlike a period, it needs no start date
        if (IsActive(product.date_from.ticks() ? product.date_from : now, product.date_to, now))
            schedule.products.push_back(
                {product.zurnProductCode, product.weight, product.date_from, product.date_to, product.tags});
    return schedule;
}

CatalogRegistryRecord ToRegistryRecord(const RegistryRecordProto& source) {
    CatalogRegistryRecord record{source.zurnProductCode, source.tier};
    for (const TermProto& term : source.terms)
        record.terms.push_back({ToTermType(term.type), term.duration, term.weight});
    for (const QuantityProto& quantity : source.quantities)
        record.quantities.push_back({quantity.count, quantity.weight});
    return record;
}

// Works from the raw response and the given time, so the same response gives another catalog once
// a different period or product becomes active. Without an active period, the schedule and
// priority keep their defaults, while the registry is still filled.
ProductCatalog ToCatalog(const GetProductCatalogResponseProto& response, DateTime now) {
    ProductCatalog catalog;
    if (const auto* const period = FindActivePeriod(response.acquisition, now)) {
        catalog.schedule = ToSchedule(*period, now);
        // Read only when a period is active, so without one an empty priority is accepted.
        // "minimal_price" gives the enumerator 0 and "explicit" gives 1; other text throws.
        catalog.priority = FromName<SaleItemsPriority>(response.acquisition.saleitems_priority,
                                                       {"minimal_price", "explicit"});
    }
    for (const RegistryRecordProto& record : response.products_registry)
        catalog.registry.push_back(ToRegistryRecord(record));
    return catalog;
}

// Compares names without regard to case, as HTTP requires, and takes the first match. The result
// is a view into `headers` and must be copied to outlive them.
std::string_view GetRequiredHeader(const tolk::RestHeaders& headers, std::string_view name) {
    for (const auto& header : headers)
        if (tuva::text::EqualsIgnoreCase(header.name, name)) return header.value;
    throw tuva::ResultCodeException(tuva::eNotFound, u"Required header not found");
}

// Gives 600 for "max-age=600". The digits must run to the end of the header, so "max-age=600,
// public" throws, as does a space before the number or a value above 4294967295.
std::uint32_t ParseMaxAge(std::string_view cacheControl) {
    constexpr std::string_view kName = "max-age=";
    const std::size_t at = cacheControl.find(kName);
    if (at == cacheControl.npos) throw tuva::InvalidArgumentException(u"Param max-age not found");
    const std::string_view value = cacheControl.substr(at + kName.size());
    if (value.empty()) throw tuva::InvalidArgumentException(u"Invalid param format");

    std::uint32_t seconds = 0;
    const char* const end = value.data() + value.size();
    const auto [rest, error] = std::from_chars(value.data(), end, seconds);
    if (error != std::errc() || rest != end)
        throw tuva::InvalidArgumentException(u"Cant parse max-age value");
    return seconds;
}

// Returns an empty value for a tag that can't be sent back: it would fail every later request.
tuva::string16_t ToHeaderValue(std::string_view eTag) {
    tuva::string16_t value;
    // The unsigned parameter matters: as a signed char, a UTF-8 byte from 0x80 up would be
    // negative and count as a control character.
    if (std::ranges::none_of(eTag, [](unsigned char c) { return c < ' '; }))
        std::ignore = tuva::text::Utf8ToUtf16(eTag, value);
    return value;
}

// Converts "sr-Latn-RS-x1" to "sr-latn-rs".
tuva::string8_t NormalizeLocale(std::string_view locale) {
    if (locale.empty()) return {};
    const LocaleParts parts(locale);
    tuva::string8_t normal = parts.language;
    // An empty part is skipped together with its hyphen. The lower case below makes spellings that
    // differ only in case the same constraints, so they share the cache entry.
    for (const tuva::string8_t& part : {parts.script, parts.region})
        if (!part.empty()) normal.append("-").append(part);
    return tuva::text::ToLowerAscii(normal);
}

// The Source behind ProductCatalogProvider's requester. It keeps one entry, for the latest
// constraints, and stores the raw response, so each read applies the current time. GetFromCache
// has to run before BuildRequest: it drops an entry made for other constraints, whose tag would
// otherwise go out with the new request.
class CatalogSource {
public:
    using Params = RequestConstraints;
    using Response = GetProductCatalogResponseProto;
    using Payload = ProductCatalog;
    static constexpr char kName[] = "ProductCatalog";
    static constexpr DateForm kDateForm = DateForm::Text;

    CatalogSource(tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : locator_(locator),
          tracer_(tracer),
          cache_(*tuva::Get<IBlPersistentStorage>(locator), {kCacheSection, "ResponseCache_Catalog"}) {}

    std::optional<ProductCatalog> GetFromCache(const RequestConstraints& constraints) {
        std::scoped_lock lock(cache_);
        const ResponseCache cache = cache_;
        if (cache.requestParams.constraints != constraints) {
            TUVA_TRACE(tracer_, 700)
                << "Cache not valid because constraints have been changed. It will be cleared";
            cache_ = ResponseCache();
            return std::nullopt;
        }

        const DateTime now = DateTime::Now();
        ProductCatalog catalog;
        // Has to come before the expiry check: an expired entry that can't be converted must lose
        // its tag too, or an answer without a body would make UpdateCacheAndGetPayload throw again
        // and again.
        if (Failed(tuva::Guarded(tracer_, [&] { catalog = ToCatalog(cache.response, now); }))) {
            cache_ = ResponseCache();  // also clears the tag, or the server would confirm this catalog
            return std::nullopt;
        }

        TUVA_TRACE(tracer_, 700) << "Validating cache: " << cache.date << ", current date = " << now
                                 << ", cache valid period = " << cache.cacheValidPeriodSec << " (sec)";
        // An expired entry stays stored: its tag lets the server answer without a body, and that
        // answer then reuses the stored response.
        if (HasExpired(cache.date, cache.cacheValidPeriodSec, now)) {
            TUVA_TRACE(tracer_, 700) << "Cache has been expired. It should be updated";
            return std::nullopt;
        }
        const AcquisitionProto& acquisition = cache.response.acquisition;
        // A schedule with no periods at all counts as a full answer. If there are periods but none
        // is active, the catalog is requested again even within its validity.
        if (acquisition.saleitems_schedule.empty() || FindActivePeriod(acquisition, now)) return catalog;
        TUVA_TRACE(tracer_, 700) << "Cache contains irrelevant product catalog. It should be updated";
        return std::nullopt;
    }

    tolk::RestRequest BuildRequest(const RequestConstraints& constraints) const {
        auto request =
            MakeRestRequest(locator_, kCatalogEndpoint, u"/<service-id>/win/v1/<localization>/catalog.json");
        request.pathParameters = {
            {u"service-id", tuva::ToString16(constraints.serviceId)},
            {u"localization", tuva::text::Cast<tuva::string16_t>(constraints.localization)}};
        // If the catalog is unchanged, the server can answer 304 without a body. With no usable
        // tag, the header is left out and the full catalog is requested.
        if (tuva::string16_t eTag = ToHeaderValue(cache_.Get().eTag); !eTag.empty())
            request.httpParams.headers.push_back({u"If-None-Match", std::move(eTag)});
        return request;
    }

    // An answer without a body confirms the cached response.
    ProductCatalog UpdateCacheAndGetPayload(std::optional<Response> response,
                                            const tolk::RestHeaders& headers,
                                            const RequestConstraints& constraints) {
        std::scoped_lock lock(cache_);
        // A confirmation keeps the stored response, tag and period, and renews only the date. With
        // a period of 3600 seconds, an entry from 10:00 that is confirmed at 11:30 is valid until
        // 12:30. A new response needs both headers: if either is missing, this throws before
        // cache_ changes.
        ResponseCache cache =
            !response ? cache_.Get()
                      : ResponseCache{
                            .response = std::move(*response),
                            .requestParams = {constraints},
                            .eTag = tuva::string8_t(GetRequiredHeader(headers, "ETag")),
                            .cacheValidPeriodSec = ParseMaxAge(GetRequiredHeader(headers, "Cache-Control"))};
        cache.date = DateTime::Now();
        ProductCatalog catalog = ToCatalog(cache.response, cache.date);  // if this throws, nothing is stored
        cache_ = cache;
        return catalog;
    }

private:
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    PersistentParam<ResponseCache> cache_;
};

class ProductCatalogProvider final
    : public Logic<ProductCatalogProvider, ManagedByHost, Requires<ITolkRegistration>,
                   Uses<tuva::IEnvironment>, Publishes<IProductCatalogProvider>> {
public:
    static constexpr tuva::ClassId kClassId{0x0D6394D2};
    static constexpr char kName[] = "ProductCatalogProvider";
    using Logic::Logic;

    // Exceptions, such as the requester's for a second request while one is active, come back as a
    // result code, and then the callback isn't called.
    result_t RequestCatalog(IRequestCallback<ProductCatalog>* callback, RequestHandle& handle) override {
        return Guarded([&] {
            PortalApplicationId serviceId{};
            tuva::Check(Get<ITolkRegistration>().GetApplicationId(serviceId));
            const RequestConstraints constraints{
                static_cast<std::uint32_t>(serviceId),
                NormalizeLocale(tuva::GetEnvironmentString(Find<tuva::IEnvironment>(), "%Localization%"))};
            TUVA_TRACE(tracer(), 700) << "RequestCatalog, constraints: serviceId: '" << constraints.serviceId
                                      << "', localization: '" << constraints.localization << "'";
            requester_.Request(constraints, callback, handle);
        });
    }

private:
    BaseRequester<CatalogSource> requester_{*this};
};

}  // namespace

extern const LogicRegistryRecord kProductCatalogProvider = LogicRegistryRecord::Of<ProductCatalogProvider>();

}  // namespace bl::commerce
