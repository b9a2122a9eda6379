#include "tuva/host/locale.h"

#include "tuva/host/environment.h"
#include "tuva/host/localization.h"
#include "tuva/service_locator.h"
#include "tuva/text.h"

namespace tuva {
namespace {

template <class Service>
InterfacePtr<Service> Require(IServiceLocator& locator) {
    auto service = TryGet<Service>(locator);
    Check(service != nullptr);
    return service;
}

}  // namespace

string16_t LocalePairToText(const LocalePair& locale, bool withRebranding) {
    if (locale.tag.empty()) return {};
    const bool whole = withRebranding && !locale.rebranding.empty();
    return text::Cast<string16_t>(whole ? locale.tag + "-" + locale.rebranding : locale.tag);
}

LocaleProvider::LocaleProvider() = default;
LocaleProvider::LocaleProvider(IServiceLocator& locator)
    : environment_(Require<IEnvironment>(locator)), converter_(Require<ICultureConverter>(locator)) {}
LocaleProvider::LocaleProvider(LocaleProvider&&) noexcept = default;
LocaleProvider& LocaleProvider::operator=(LocaleProvider&&) noexcept = default;
LocaleProvider::~LocaleProvider() = default;

result_t LocaleProvider::GetLocale(LocalePair& locale) const {
    ITracer* const tracer = ModuleTracer();
    if (!environment_ || !converter_) return TUVA_TRY(tracer, eNotInitialized);

    string16_t localization;
    result_t result = TUVA_TRY(tracer, environment_->ExpandEnvironmentVars(u"%Localization%", localization));
    if (Failed(result)) return result;
    if (localization.empty()) return TUVA_TRY(tracer, eUnexpected);
    if (localization.front() == u'%') return TUVA_TRY(tracer, eNotFound);

    Culture culture{.language = kUnknownLanguage};
    string8_t tag;
    result = TUVA_TRY(tracer, converter_->FromHuxFormat(text::Utf16ToUtf8(localization), culture));
    if (Succeeded(result)) result = TUVA_TRY(tracer, converter_->GetLanguageIsoName(culture.language, tag));
    if (Failed(result)) return result;
    if (!culture.region.empty()) tag += "-" + culture.region;
    locale = {std::move(tag), std::move(culture.rebranding)};
    return sOk;
}

}  // namespace tuva
