/*
 * Decides whether an announced version should replace the stored one, and keeps the stored one in
 * the persistent values. IsApplicable judges an announcement against the running product, while
 * IsDifferent compares it with what is stored, by source and ID. Store and Reset write and clear
 * the values, and their order matters because the content ID tells whether there is an
 * announcement at all.
 */
#include "version_content.h"

#include "bl/agreements/agreements_service.h"
#include "switches.h"
#include "tuva/text.h"

namespace bl::product_update {
namespace {

// For announcements that don't give a number of days.
constexpr std::uint32_t kRemindInDays = 7;

}  // namespace

bool StoredContent::IsApplicable(const VersionContent& content) const {
    // For OEM content only the license agreement counts: the version and the ID aren't looked at.
    if (content.IsOem()) return !agreements::IsEulaAccepted(locator_);
    const tuva::string16_t& newVersion = content.announcement.newVersion;
    // An announcement without an ID couldn't be withdrawn.
    if (newVersion.empty() || content.announcement.contentId.empty()) {
        TUVA_TRACE(tracer_, 700) << "New version is empty";
        return false;
    }
    const tuva::string16_t current = GetEnvironmentStringOrThrow(locator_, u"%ProductVersion%");
    TUVA_TRACE(tracer_, 700) << "Checking version " << current << " < " << newVersion;
    // The same version isn't an update. IsInstalled uses the opposite comparison, so an equal
    // version counts as installed there.
    if (ParseVersion(current) < ParseVersion(newVersion)) return true;
    TUVA_TRACE(tracer_, 300) << "New version not greater, ignoring content "
                             << content.announcement.contentId;
    return false;
}

// Also true for a withdrawal, which is content with an empty ID.
bool StoredContent::IsDifferent(const VersionContent& content) const {
    const auto trace = [&](const char* which, ContentSource source, const auto& id, bool isOem) {
        TUVA_TRACE(tracer_, 700) << which << " content source: " << static_cast<std::uint32_t>(source)
                                 << ", content id: " << id << ", is OEM: " << isOem;
    };
    const auto id = tuva::text::Cast<tuva::string16_t>(content.announcement.contentId);
    const tuva::string16_t storedId = values_.contentId;
    const ContentSource storedSource = values_.contentSource;
    trace("New", content.source, id, content.IsOem());
    trace("Existing", storedSource, storedId, IsOemScenario());

    // A lower number has priority. With Messages (10) stored, content from TfuConfig (20) is
    // outranked; the other way round it isn't. With nothing stored, no source is outranked.
    const bool outranked = storedSource != ContentSource::None && storedSource < content.source;
    // A withdrawal works only for the source that made the announcement: an empty ID from Messages
    // doesn't remove what came from TfuConfig. Content with an ID must differ from the stored ID
    // and not be outranked.
    const bool different = id.empty() ? content.source == storedSource : !outranked && id != storedId;
    if (!different) {
        TUVA_TRACE(tracer_, 700) << "New version has same content id: '" << id
                                 << "', source: " << static_cast<std::uint32_t>(content.source);
    }
    return different;
}

bool StoredContent::IsInstalled() const {
    const tuva::string16_t version = values_.newVersion;
    // Without an announcement nothing counts as installed, and the empty version isn't parsed.
    return !version.empty() &&
           ParseVersion(GetEnvironmentStringOrThrow(locator_, u"%ProductVersion%")) >= ParseVersion(version);
}

// Leaves the values about the download, the setup file and the retries alone. Reset is what clears
// those.
void StoredContent::Store(const VersionContent& content, bool withoutReboot) {
    const ipm::VerCheck& announcement = content.announcement;
    const auto id = tuva::text::Cast<tuva::string16_t>(announcement.contentId);
    TUVA_TRACE(tracer_, 700) << "Content id: " << id
                             << ", ContentSource: " << static_cast<std::uint32_t>(content.source);
    values_.contentSource = content.source;
    values_.newProductNameInternal = announcement.newProductNameInternal;
    values_.newVersion = announcement.newVersion;
    values_.loadBalance = announcement.loadBalance;
    // Zero means that no number was given, so 0 becomes 7 while 3 stays 3.
    values_.remindInDays = announcement.remindInDays ? announcement.remindInDays : kRemindInDays;
    values_.distributiveUrl = announcement.distributiveUrl;
    values_.skipEulaAcceptance = announcement.skipEulaAcceptance;
    values_.useSettingsFromInstalledVersion = announcement.useSettingsFromInstalledVersion;
    values_.appIdTo = announcement.appIdTo;
    values_.isTfuWithoutReboot = withoutReboot;
    values_.distributiveExecutionArguments = announcement.distributiveExecutionArguments;
    values_.oemContentCachedEtag = content.oemEtag;
    // Last, so that the new ID never stands beside values of the old announcement. If storing
    // stops earlier, the ID still differs, and IsDifferent accepts the same announcement again.
    values_.contentId = id;
}

void StoredContent::Reset() {
    // First, the reverse of Store: without an ID there is no announcement, even while the other
    // values are still being cleared.
    values_.contentId = {};
    values_.newVersion = {};
    values_.newProductNameInternal = {};
    values_.loadBalance = 0;
    values_.remindInDays = 0;
    values_.distributiveUrl = {};
    values_.distributiveExecutionArguments = {};
    values_.isDistributiveDownloaded = false;
    values_.isNewVersionAvailable = false;
    values_.setupPath = {};
    values_.setupSize = 0;
    values_.lastErrorTimeUtc = tuva::DateTime::Invalid();
    values_.lastUpdateErrorCat = 0;
    values_.isSetupDownloaded = false;
    values_.skipEulaAcceptance = false;
    values_.useSettingsFromInstalledVersion = false;
    values_.appIdTo = 0;
    values_.isUpdateFailed = false;
    // Gives the next announcement its full number of attempts. Zero would mean something else here
    // than for the other values.
    values_.installRetryCount = UpdateValues::kInstallRetries;
    values_.isTfuWithoutReboot = false;
    values_.oemContentCachedEtag = {};
    // With None, IsDifferent lets the next announcement come from any source. The update state
    // isn't reset here and is up to the caller.
    values_.contentSource = ContentSource::None;
}

}  // namespace bl::product_update
