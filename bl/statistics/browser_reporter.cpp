#include "bl/statistics/browser_statistics.h"
#include "bl/statistics/feature_usage.h"
#include "reporters.h"
#include "scrub_url.h"
#include "tuva/host/url_categorizer.h"

namespace bl::statistics {

using namespace product_platform;
using tuva::result_t;
using tuva::trace::WriteHex32;

result_t BrowserReporter::SendUrlChange(std::string_view url, std::string_view referer,
                                        UserUrlChange change) const {
    change.url = ScrubUrl(url);
    change.referer = ScrubUrl(referer);
    change.inBases = IsInBases(url);
    return errorWatch_.SendUrlChange(change);
}

result_t BrowserReporter::SendLaunch(const SafeBrowserLaunchInfo& info) const {
    const bool launched = info.launchResult >= 0;
    RecordUsage(launched ? "LaunchSucceeded" : "LaunchFailed", launched);
    const SafeBrowserLaunch launch{.isTrustedEnvironment = info.isTrustedEnvironment,
                                   .launchDuration = info.launchDuration,
                                   .launchedFromBrowserType = info.launchedFromBrowserType,
                                   .safeBrowserType = info.safeBrowserType,
                                   .launchType = static_cast<std::uint8_t>(launched ? 0 : 2),
                                   .browserLaunchResult = static_cast<std::uint32_t>(info.launchResult),
                                   .url = ScrubUrl(info.url),
                                   .referer = ScrubUrl(info.referer),
                                   .wasProfileCopied = info.wasProfileCopied};
    TUVA_TRACE(logic_.tracer(), 700) << "Send safe browser launch statistics; url " << launch.url
                                     << " referer: " << launch.referer
                                     << " isTrustedEnvironment: " << launch.isTrustedEnvironment
                                     << " duration: " << launch.launchDuration
                                     << " launchedFromBrowserType: " << launch.launchedFromBrowserType
                                     << " safeBrowserType: " << launch.safeBrowserType
                                     << " launchResult: " << WriteHex32{launch.browserLaunchResult};
    return errorWatch_.SendIfWanted(launch);
}

// Uses the whole URL: the bases are on this machine, and may list it with its query.
bool BrowserReporter::IsInBases(std::string_view url) const {
    tuva::IServiceLocator& locator = *logic_.context().locator;
    bool inBases = false;
    const result_t rc = tuva::Guarded(logic_.tracer(), [&] {
        tuva::string8_t canonical;
        const result_t result = tuva::Get<tuva::IUrlCanonicalizer>(locator)->Canonicalize(
            url, tuva::IUrlCanonicalizer::kForBases, canonical);
        return Failed(result) ? result
                              : tuva::Get<tuva::UrlCategorizer>(locator)->IsInBases(canonical, inBases);
    });
    if (Succeeded(TUVA_TRY(logic_.tracer(), rc))) return inBases;
    TUVA_TRACE(logic_.tracer(), 300) << "CategorizeUrl error ";
    return false;
}

void BrowserReporter::RecordUsage(const char* funnel, bool succeeded) const {
    constexpr std::uint32_t kProtectionGroup = 5, kSucceeded = 2, kFailed = 3;
    tuva::InterfacePtr<IProtectionUsageControl> control;
    if (Failed(TUVA_TRY(logic_.tracer(), usage_().CreateProtectionUsageControl(u"Coffrel", control)))) return;
    std::ignore =
        TraceFailure(logic_.tracer(),
                     control->AddUiStatistic(kProtectionGroup, succeeded ? kSucceeded : kFailed, {},
                                             tuva::any_struct_t(SafeBrowserFunnel{funnel})),
                     "featureUsageControl->AddUiStatistic(event_group::Protection, action, {}, data)");
}

}  // namespace bl::statistics
