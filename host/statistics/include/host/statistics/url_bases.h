// The host's database of URLs, which is empty unless a test fills it.
#pragma once

#include <mutex>
#include <set>
#include <string>

#include "tuva/exception.h"
#include "tuva/host/url_categorizer.h"
#include "tuva/letter_case.h"
#include "tuva/url.h"

namespace host {

// Returned by host.Get<UrlBases>(). Thread-safe.
class UrlBases final : public tuva::Implements<tuva::IUrlCanonicalizer, tuva::UrlCategorizer> {
public:
    using Urls = std::set<std::string, std::less<>>;

    void Set(Urls canonicalUrls) {
        std::scoped_lock lock(mutex_);
        urls_ = std::move(canonicalUrls);
    }

    tuva::result_t Canonicalize(std::string_view url, std::uint32_t options,
                                tuva::string8_t& canonical) override {
        if (options != kForBases) return tuva::eNotSupported;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            const tuva::network::UrlParts parts = tuva::network::SplitUrl(url);
            canonical = url.substr(0, url.find('#'));
            for (const std::string_view part : {parts.scheme, parts.host})
                if (!part.empty())
                    canonical.replace(part.data() - url.data(), part.size(), tuva::text::ToLowerAscii(part));
        });
    }

    tuva::result_t IsInBases(std::string_view canonicalUrl, bool& inBases) override {
        std::scoped_lock lock(mutex_);
        inBases = urls_.contains(canonicalUrl);
        return tuva::sOk;
    }

private:
    std::mutex mutex_;
    Urls urls_;
};

}  // namespace host
