/*
 * Feeds update manifests as XML text to a metadata provider and checks the patches, trace lines
 * and result codes that come back. One large sample manifest covers the elements that are read,
 * and small fragments, wrapped into a complete manifest by the fixture, cover defaults and invalid
 * values. A read replaces the contents of the shared patch list, so a test may read repeatedly and
 * look at the first patch each time. The last tests cut, inflate and corrupt the sample to show
 * that damaged input ends in a result code.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "bl/patches/patch_metadata.h"
#include "tuva/testing.h"
#include "tuva/text.h"
#include "winapi/machine.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/files.h"

namespace patch_metadata {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// The two constants differ in form on purpose: this one has braces and upper-case digits, the
// other has neither, and both must parse.
constexpr char kGuid1[] = "{00112233-4455-6677-8899-AABBCCDDEEFF}";
constexpr char kGuid2[] = "ffeeddcc-bbaa-9988-7766-554433221100";

// The first patch exercises the descriptive properties and the second the targeting rules. Some
// values are deliberately odd, such as a yes between spaces, a number of days that is a word, and
// unknown item nodes, because the tests check that these are tolerated. Changing a value here
// affects several tests, among them the one that counts trace lines.
constexpr char kManifest[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<!-- two patches and something else -->
<update_metadata version="1.0">
  <patch_list>
    <patch filename="major.msp" guid="{00112233-4455-6677-8899-AABBCCDDEEFF}" type="major_update" family="wend10-sp1">
      <product_list>
        <product guid="{00112233-4455-6677-8899-AABBCCDDEEFF}"/>
        <item/>
        <product guid="ffeeddcc-bbaa-9988-7766-554433221100"/>
      </product_list>
      <revoked>yes</revoked>
      <critical> yes </critical>
      <uninstallable>No</uninstallable>
      <release_time>1.2.2023 14:05</release_time>
      <installer_params>/quiet &amp; /norestart</installer_params>
      <update_name>Größer</update_name>
      <update_name_list><update_name locale_id="1033">ignored</update_name></update_name_list>
      <major_update_properties product_code="00112233445566778899aabbccddeeff">
        <additional_patches><patch filename="more.msp" guid="{00112233-4455-6677-8899-AABBCCDDEEFF}"/></additional_patches>
      </major_update_properties>
      <dot_net_framework version="45 or later" filename="net.exe"/>
      <description_urls><info_url locale_id="1031">https://example.com/de</info_url></description_urls>
      <zeph_agreements>
        <zeph_agreement guid="ffeeddcc-bbaa-9988-7766-554433221100;{00112233-4455-6677-8899-AABBCCDDEEFF}" locale_id="9">zeph.txt</zeph_agreement>
      </zeph_agreements>
      <eulas><eula guid="{00112233-4455-6677-8899-AABBCCDDEEFF}" locale_id="none">eula.txt</eula></eulas>
      <bases_retranslation_settings filename="filters.xml" updateCleaner="yes">
        <light><update filters="a" paramIndex="p"/><selfupdate index="i"/></light>
        <cleaner><update section="s"/><update_legacy_qand section="old"/></cleaner>
      </bases_retranslation_settings>
      <security_center_info>
        <plugin_version>3.1</plugin_version>
        <plugin_download_url_list><plugin_download_url locale_id="7">https://example.com/p</plugin_download_url></plugin_download_url_list>
      </security_center_info>
      <additional_info>
        <application_id> 17 </application_id>
        <show_message_in_days>soon</show_message_in_days>
        <use_ziva_settings_from_installed_version>No</use_ziva_settings_from_installed_version>
      </additional_info>
    </patch>
    <item/>
    <patch guid="ffeeddcc-bbaa-9988-7766-554433221100" family="WEND10-0-MR2">
      <update_name_list><update_name locale_id="1033">Second</update_name></update_name_list>
      <filter_rules>
        <zeph_required>YES</zeph_required>
        <os_version_list min="6.1" max="10.0"><os_version>10.0.19045.*.*.*.*</os_version></os_version_list>
        <os_version_list2 supported="no"><os_version>6.1.7601.*.*.*.*</os_version></os_version_list2>
        <time_zone_list><time_zone>+03:00</time_zone><time_zone> -05:30</time_zone><time_zone>3:00</time_zone></time_zone_list>
        <min_date>01.07.2024</min_date>
        <product_version_list min="21.0"><product_version>21.3</product_version></product_version_list>
        <product_locale_list exact_match="Yes"><product_locale>en-us</product_locale></product_locale_list>
        <crypto_module_type>aes256</crypto_module_type>
        <qand_mode>!a; b</qand_mode>
        <ziva_id_ranges>0;100-200</ziva_id_ranges>
        <product_type_list><product_type>vesp</product_type></product_type_list>
        <product_state_list><product_state>BasesOutOfDate</product_state></product_state_list>
        <pcid>ab</pcid>
        <dates_ranges>2024-01-01T00:00:00Z - 2023-01-01T00:00:00Z</dates_ranges>
        <os_type>W</os_type>
        <svm_version_list><svm_version>5</svm_version></svm_version_list>
        <product_tier_ranges>1,x</product_tier_ranges>
        <system_architecture>x64</system_architecture>
        <product_architecture>i386</product_architecture>
      </filter_rules>
    </patch>
  </patch_list>
</update_metadata>
)";

// Offers three levels of input: Read takes a whole manifest, ReadPatch the child elements of a
// single patch, and ReadRules the children of that patch's filter_rules.
struct ManifestTest : ::testing::Test {
    ManifestTest() {
        // The tracer goes into the locator before the provider is created from it, so that the
        // provider can find it.
        const auto locator = tuva::Make<tuva::testing::Locator>();
        locator->Add(tuva::InterfacePtr<tuva::ITracer>(tracer));
        provider = CreateMetadataProvider(*locator);
    }

    tuva::result_t Read(std::string_view text) {
        return provider->GetMetadataFromTuvaIo(tuva::CreateIOFromCopy(text).get(), patches);
    }
    tuva::result_t ReadPatch(const std::string& elements) {
        // The patch gets a guid and no other attribute, so everything else in it comes from the
        // given elements or from defaults.
        return Read("<update_metadata version='1.0'><patch_list><patch guid='" + std::string(kGuid2) + "'>" +
                    elements + "</patch></patch_list></update_metadata>");
    }
    tuva::result_t ReadRules(const std::string& rules) {
        return ReadPatch("<filter_rules>" + rules + "</filter_rules>");
    }

    // Declared first, so that the simulated machine exists before the provider is created and is
    // destroyed after it.
    winapi::Machine machine;
    tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer =
        tuva::Make<tuva::testing::RecordingTracer>(700);
    tuva::InterfacePtr<IMetadataProvider> provider;
    PatchMetadataList patches;
};

// Parts that are left out are zero, so Utc(2024, 1, 1) is midnight at the start of that day.
tuva::DateTime Utc(winapi::WORD year, winapi::WORD month, winapi::WORD day, winapi::WORD hour = 0,
                   winapi::WORD minute = 0) {
    return tuva::datetime::FromSystemTime(
        {.wYear = year, .wMonth = month, .wDay = day, .wHour = hour, .wMinute = minute});
}

TEST_F(ManifestTest, ReadsAllPropertiesOfAPatch) {
    ASSERT_EQ(Read(kManifest), tuva::sOk);
    ASSERT_EQ(patches.size(), 2);
    const PatchMetadata& patch = patches[0];
    const tuva::Guid first = tuva::GuidFromString(kGuid1);
    const tuva::Guid second = tuva::GuidFromString(kGuid2);
    EXPECT_EQ(patch.filename, u"major.msp");
    EXPECT_EQ(patch.guid, first);
    EXPECT_THAT(patch.products, ElementsAre(first, second));
    EXPECT_EQ(patch.type, PatchType::MajorUpdate);
    // Upper and lower case are treated alike in family names: wend10-sp1 gives 1, 2, 1 here, and
    // WEND10-0-MR2 gives 1, 1, 3 in the second patch.
    EXPECT_EQ(patch.family, (PatchFamily{1, 2, 1}));
    EXPECT_TRUE(patch.revoked);
    // The element holds yes between spaces, which does not count as yes. The application ID below
    // is also written between spaces but is still read as 17.
    EXPECT_FALSE(patch.critical);
    EXPECT_FALSE(patch.uninstallable);
    // The day comes before the month, so 1.2.2023 14:05 is the first of February.
    EXPECT_EQ(patch.release_time, Utc(2023, 2, 1, 14, 5));
    EXPECT_EQ(patch.installer_params, u"/quiet & /norestart");
    // The patch has both a plain update_name and an update_name_list. The plain one wins and gets
    // locale 0, and the entry for locale 1033 is dropped.
    ASSERT_EQ(patch.update_names.size(), 1);
    EXPECT_EQ(patch.update_names[0].text, u"Gr\u00F6\u00DFer");
    EXPECT_EQ(patch.update_names[0].locale_id, 0);
    // The product code is written as 32 digits without braces or dashes, and still equals the
    // first GUID.
    EXPECT_EQ(patch.major_update_properties.product_code, first);
    EXPECT_EQ(patch.major_update_properties.additional_patches[0].filename, u"more.msp");
    // Only the leading number of "45 or later" is kept.
    EXPECT_EQ(patch.dot_net_framework.version, 45);
    EXPECT_EQ(patch.description_urls[0].locale_id, 1031);
    // One attribute holds two GUIDs separated by a semicolon, and their order is preserved.
    EXPECT_THAT(patch.zeph_agreements[0].guids, ElementsAre(second, first));
    EXPECT_EQ(patch.eulas[0].filename, u"eula.txt");
    // The locale "none" is not a number and becomes 0 without failing the read.
    EXPECT_EQ(patch.eulas[0].locale_id, 0);

    const BasesRetranslationSettings& bases = patch.bases_retranslation_settings;
    // The element has no enabled attribute, so its mere presence switches the settings on. Without
    // the element they stay off, as the test of defaults shows.
    EXPECT_TRUE(bases.enabled);
    // The light section has no legacy elements of its own, so the legacy values are taken from
    // update and selfupdate. The cleaner section has one, and there the value "old" takes
    // precedence over "s".
    EXPECT_EQ(bases.light.update_legacy_qand.paramIndex, u"p");
    EXPECT_EQ(bases.light.selfupdate_legacy_qand.index, u"i");
    EXPECT_EQ(bases.cleaner.update_legacy_qand.section, u"old");
    EXPECT_EQ(patch.security_center_info.plugin_version, u"3.1");
    EXPECT_EQ(patch.security_center_info.plugin_download_urls[0].locale_id, 7);
    EXPECT_EQ(patch.additional_info.application_id, 17);
    // The text "soon" cannot be read as a number and yields 0 instead of an error.
    EXPECT_EQ(patch.additional_info.show_message_in_days, 0);
    EXPECT_FALSE(patch.additional_info.skip_eula_acceptance);
    EXPECT_FALSE(patch.additional_info.use_ziva_settings_from_installed_version);
}

// The function names are part of the expected text, so renaming or moving a reader function, even
// between namespaces, breaks this test.
TEST_F(ManifestTest, PrefixesTraceLinesWithTheFunctionName) {
    ASSERT_EQ(Read(kManifest), tuva::sOk);
    // Each of these extra reads adds one line that the sample manifest does not produce, and the
    // lines of the four reads accumulate in the same tracer.
    ASSERT_EQ(ReadPatch("<eulas><x/></eulas>"), tuva::sOk);
    ASSERT_EQ(ReadRules("<product_type_list><x/></product_type_list>"), tuva::sOk);
    ASSERT_TRUE(Failed(Read("<update_metadata version='2'/>")));
    for (const std::string line :
         {"[`anonymous-namespace'::ReadManifest_1_0] Unknown node, 'patch' expected: item",
          "[`anonymous-namespace'::ReadAgreements_1_0] Unknown node: x",
          "[patch_metadata::ReadStringListElement] Unknown node, 'product_type' expected",
          "[`anonymous-namespace'::ReadTargetingRules_1_0] Patch restricted by product version: 21.3",
          "[patch_metadata::ReadIntegerElement] Patch restricted by application ID: 17",
          "[patch_metadata::TracePatchMetadata] Patch family: WEND10_0_MR2",
          "[patch_metadata::MetadataProviderImpl::GetMetadataFromPtree] Unknown manifest version: 2"})
        EXPECT_EQ(std::ranges::count(tracer->lines(), "patch_metadata\t" + line), 1) << line;
}

TEST_F(ManifestTest, ReadsTargetingRules) {
    // A bias of -60 puts local time one hour ahead of UTC. Local midnight on 1 July 2024 is
    // therefore 23:00 UTC on 30 June, which is what min_date must hold below.
    machine.clock().SetZone({.Bias = -60});
    ASSERT_EQ(Read(kManifest), tuva::sOk);
    // The second patch has no type attribute, so this is the default.
    EXPECT_EQ(patches[1].type, PatchType::MinorUpdate);
    EXPECT_EQ(patches[1].family, (PatchFamily{1, 1, 3}));
    EXPECT_EQ(patches[1].update_names[0].locale_id, 1033);
    const TargetingRules& rules = patches[1].targeting_rules;
    EXPECT_TRUE(rules.zeph_required);
    EXPECT_EQ(rules.os_version_min, u"6.1");
    EXPECT_EQ(rules.os_version_max, u"10.0");
    EXPECT_THAT(rules.os_versions, ElementsAre(u"10.0.19045.*.*.*.*"));
    EXPECT_FALSE(rules.os_versions2_supported);
    EXPECT_THAT(rules.os_versions2, ElementsAre(u"6.1.7601.*.*.*.*"));
    // Offsets are stored in minutes, positive to the east, which is the opposite sign to the
    // Windows bias set above. For example, -05:30 gives -(5 * 60 + 30) = -330. A leading space is
    // accepted, and so is 3:00 without a sign.
    EXPECT_THAT(rules.time_zone_biases, ElementsAre(180, -330, 180));
    EXPECT_EQ(rules.min_date, Utc(2024, 6, 30, 23));
    EXPECT_EQ(rules.product_version_min, u"21.0");
    EXPECT_THAT(rules.product_versions, ElementsAre(u"21.3"));
    EXPECT_THAT(rules.product_locales, ElementsAre(u"en-us"));
    EXPECT_TRUE(rules.product_locale_exact_match);
    EXPECT_EQ(rules.crypto_module_type, CryptoModuleType::Aes256);
    // The exclamation mark at the start of "!a; b" turns the list into one of excluded modes. It
    // belongs to the list as a whole and not to the first entry, and the space after the semicolon
    // is dropped.
    EXPECT_FALSE(rules.qand_mode_included);
    EXPECT_THAT(rules.qand_modes, ElementsAre(u"a", u"b"));
    // A single number stands for a range that begins and ends with it, so "0" becomes 0 to 0.
    EXPECT_THAT(rules.ziva_id_ranges, ElementsAre(ValueRange{0, 0}, ValueRange{100, 200}));
    EXPECT_THAT(rules.product_types, ElementsAre(u"vesp"));
    EXPECT_THAT(rules.product_states, ElementsAre(u"BasesOutOfDate"));
    EXPECT_EQ(rules.pcid, u"ab");
    // The manifest gives the later date first, and the two ends are swapped so that the range runs
    // from 2023 to 2024.
    EXPECT_THAT(rules.dates_ranges,
                ElementsAre(ValueRange{Utc(2023, 1, 1).ticks(), Utc(2024, 1, 1).ticks()}));
    EXPECT_EQ(rules.os_type, u"W");
    EXPECT_THAT(rules.svm_versions, ElementsAre("5"));
    EXPECT_TRUE(rules.product_tier_ranges.empty());  // "1,x" is invalid
    EXPECT_EQ(rules.system_architecture, u"x64");
    EXPECT_EQ(rules.product_architecture, u"i386");
}

// Reads a patch with nothing but a guid and an empty filter_rules element. The three flags
// expected to be true here are set to false by the sample manifest, so that the other tests can
// tell a value that was read from a default.
TEST_F(ManifestTest, UsesDefaultsForMissingElements) {
    ASSERT_EQ(ReadRules(""), tuva::sOk);
    const PatchMetadata& patch = patches[0];
    EXPECT_TRUE(patch.uninstallable);
    EXPECT_FALSE(patch.release_time.IsValid());
    EXPECT_FALSE(patch.bases_retranslation_settings.enabled);
    EXPECT_EQ(patch.family, PatchFamily());
    EXPECT_FALSE(patch.targeting_rules.min_date.IsValid());
    EXPECT_TRUE(patch.targeting_rules.os_versions2_supported);
    EXPECT_TRUE(patch.targeting_rules.qand_mode_included);
}

// The dash at either end of the text affects the whole list and not just the range next to it.
// Dates contain dashes themselves, so the separator cannot be found by looking for the first dash.
TEST_F(ManifestTest, MakesAllDateRangesOpenEndedWhenTheTextStartsOrEndsWithADash) {
    const std::string date = "2024-01-01T00:00:00Z", other = "2025-01-01T00:00:00Z";
    const std::uint64_t from = Utc(2024, 1, 1).ticks(), to = Utc(2025, 1, 1).ticks();
    // The largest signed 64-bit value stands for a missing end, and 0 for a missing start.
    constexpr std::uint64_t kOpen = 0x7FFFFFFFFFFFFFFF;
    // In the third case the first range names 2025 as its end, but the dash at the end of the text
    // opens that range too. In the last case the trailing semicolon costs the valid range before
    // it. The cases with an empty result still read successfully, so a patch with such text
    // carries no date restriction.
    const std::pair<std::string, std::vector<ValueRange>> cases[] = {
        {date + "-", {{from, kOpen}}},
        {"-" + date, {{0, from}}},
        {date + "-" + other + ";" + other + "-", {{from, kOpen}, {to, kOpen}}},
        {date, {}},
        {"-", {}},
        {"", {}},
        {date + "-" + other + ";", {}},
    };
    for (const auto& [text, ranges] : cases) {
        ASSERT_EQ(ReadRules("<dates_ranges>" + text + "</dates_ranges>"), tuva::sOk) << text;
        EXPECT_THAT(patches[0].targeting_rules.dates_ranges, ::testing::ElementsAreArray(ranges)) << text;
    }
}

TEST_F(ManifestTest, RejectsInvalidManifests) {
    // An hour with a leading zero needs a sign, so 03:00 fails although +03:00 and 3:00 are
    // accepted. The years 67560 and 4294969320 are 65536 + 2024 and 4294967296 + 2024: cut down to
    // 16 or 32 bits they would pass as 2024, so the range must be checked before the conversion.
    for (const char* rules :
         {"<time_zone_list><time_zone>03:00</time_zone></time_zone_list>",
          "<time_zone_list><time_zone>UTC</time_zone></time_zone_list>", "<min_date>31.02.2024</min_date>",
          "<min_date>1.1.67560</min_date>", "<min_date>1.1.4294969320</min_date>",
          "<min_date>1.1.2024 -1:00</min_date>", "<min_date>2024-01-01</min_date>"})
        EXPECT_TRUE(Failed(ReadRules(rules))) << rules;
    // A GUID that is missing, empty or too short fails the entire manifest. Incomplete settings
    // fail as well, even when enabled='no' switches them off.
    for (const char* elements :
         {"<product_list><product/></product_list>", "<eulas><eula guid=''>x</eula></eulas>",
          "<zeph_agreements><zeph_agreement guid='00112233'/></zeph_agreements>",
          "<bases_retranslation_settings><light/></bases_retranslation_settings>",
          "<bases_retranslation_settings enabled='no' updateCleaner='yes'/>"})
        EXPECT_EQ(ReadPatch(elements), tuva::eExceptionHasNoResultCode) << elements;
    // The byte FF cannot occur in UTF-8. It is reported with a code of its own, unlike the
    // structural errors above.
    EXPECT_EQ(ReadPatch("<installer_params>/norestart \xFF</installer_params>"), tuva::eBadCast);
    EXPECT_EQ(ReadPatch("<description_list><description>\xFF</description></description_list>"),
              tuva::eBadCast);

    // These are, in turn, empty text, a missing version, a missing patch list and tags that do not
    // match.
    for (const char* manifest : {"", "<update_metadata/>", "<update_metadata version='1.0'/>", "<a><b></a>"})
        EXPECT_EQ(Read(manifest), tuva::eExceptionHasNoResultCode) << manifest;
    // Version 1.1 is refused even though the rest is well formed, because versions are matched
    // exactly and not by their major number.
    EXPECT_EQ(Read("<update_metadata version='1.1'><patch_list/></update_metadata>"),
              tuva::eExceptionHasNoResultCode);
    EXPECT_THAT(tracer->lines().back(), HasSubstr("Unknown manifest version: 1.1"));
    EXPECT_TRUE(patches.empty());
}

// A file that does not exist gives sFalse, which is not a failure, while a file that cannot be
// read in full gives an error. In both cases no patches from the earlier successful read may
// remain.
TEST_F(ManifestTest, ReadsManifestFiles) {
    machine.files().Write(u"C:\\Data\\manifest.xml", kManifest);
    EXPECT_EQ(provider->GetMetadata(u"C:\\Data\\manifest.xml", patches), tuva::sOk);
    EXPECT_EQ(patches.size(), 2);
    // The size of the array includes the terminating null, so subtracting 2 drops that and the
    // newline. What remains is complete XML, so only a comparison of the bytes read with the file
    // size can reveal the short read.
    machine.Fail("ReadFile", {.transfer = sizeof(kManifest) - 2});  // all but the final newline
    EXPECT_EQ(provider->GetMetadata(u"C:\\Data\\manifest.xml", patches), tuva::eExceptionHasNoResultCode);
    EXPECT_EQ(provider->GetMetadata(u"C:\\Data\\missing.xml", patches), tuva::sFalse);
    EXPECT_TRUE(patches.empty());
}

TEST_F(ManifestTest, HandlesDamagedManifests) {
    const std::string manifest = kManifest;
    // The loop stops short of the length at which only the final newline is missing, because that
    // text is still a valid manifest.
    for (std::size_t length = 0; length < manifest.size() - 2; length += 97)
        EXPECT_TRUE(Failed(Read(manifest.substr(0, length)))) << length;

    // The added 16 MiB are spaces, which XML allows after the root element, so the size alone is
    // the reason for the refusal.
    EXPECT_EQ(Read(manifest + std::string(16 << 20, ' ')), tuva::eFileIsTooBig);
    std::string nested;
    // Parsing this deep nesting must end in a failure result and not exhaust the stack.
    for (int depth = 0; depth < 100'000; ++depth) nested += "<a>";
    EXPECT_TRUE(Failed(ReadPatch(nested)));

    // The generator is fixed by the standard and has a constant seed, so a failing round can be
    // repeated.
    std::minstd_rand random(1);
    for (int round = 0; round < 300; ++round) {
        std::string damaged = manifest;
        // Replaces one to five bytes, depending on the round.
        for (int i = 0; i < 1 + round % 5; ++i)
            damaged[random() % damaged.size()] = static_cast<char>(random() % 256);
        // Some damaged texts are still valid manifests, so the result says nothing. The test fails
        // only if a read crashes, hangs or lets an exception escape.
        std::ignore = Read(damaged);
    }
}

}  // namespace
}  // namespace patch_metadata
