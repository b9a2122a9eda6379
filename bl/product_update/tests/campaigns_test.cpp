#include "campaigns.h"

#include "host/framework/bases_storage.h"
#include "host/framework/documents.h"
#include "host/framework/packed_io.h"
#include "testing/logic_test.h"
#include "winapi/machine/files.h"

namespace bl::product_update {
namespace {

using tuva::InterfacePtr;
using tuva::result_t;

// Accepts only the filter "yes".
struct Filter final : tuva::Implements<product_platform::IUpdatableSettingsFilter> {
    result_t CheckFilters(const Filters& filters) override {
        const bool holds =
            std::ranges::all_of(filters, [](const auto& filter) { return filter.first == u"yes"; });
        return holds ? tuva::sOk : tuva::sFalse;
    }
    result_t CheckMetadata(const patch_metadata::TargetingRules&) override {
        return patchesFit ? tuva::sOk : tuva::sFalse;
    }
    bool patchesFit = false;
};

std::string Config(std::initializer_list<std::pair<const char*, const char*>> campaigns) {
    std::string json;
    for (const auto& [filter, id] : campaigns)
        json += std::string(json.empty() ? "" : ",") + R"({"filter":[{"name":")" + filter +
                R"(","val":"1"}],"vercheck":{"contentId":")" + id + R"(","newVersion":"21.27.0.1"}})";
    return R"({"campaign":[)" + json + "]}";
}

constexpr char kPatch[] = R"(
  <patch filename="x" guid="{00112233-4455-6677-8899-AABBCCDDEEFF}" type="major_update">
    <installer_params></installer_params>
    <security_center_info>
      <updated_product_name_internal>VESP</updated_product_name_internal>
      <updated_product_version>21.28</updated_product_version>
    </security_center_info>
    <additional_info>
      <application_id>17</application_id>
      <distributive_download_url>https://norvane.example/setup.exe</distributive_download_url>
      <show_message_in_days>30</show_message_in_days>
      <show_message_delay_in_days>3</show_message_delay_in_days>
    </additional_info>
  </patch>)";

struct CampaignsTest : vesp::LogicTest {
    CampaignsTest() {
        environment->Set(u"ProductType", u"vesp");
        environment->Set(u"DataFolder", u"C:\\Data");
        environment->Set(u"Data", u"C:\\Stored");
        locator->AddAll(tuva::Make<host::BasesStorages>(environment));
        locator->AddAll(tuva::Make<host::PackedIOFactory>());
        locator->AddAll(tuva::Make<host::JsonStorageFactory>());
        Put<tuva::IStorageSerializer2>(tuva::Make<host::Serializer>(tuva::Make<host::MetaInfoProvider>()));
        campaigns.emplace(*locator, tracer.get());
    }

    void WriteRules(int count) {
        std::string patches;
        for (int i = 0; i < count; ++i) patches += kPatch;
        machine.files().Write(u"C:\\Data\\wd_rules.xms",
                              host::Pack("<update_metadata version=\"1.0\"><patch_list>" + patches +
                                         "</patch_list></update_metadata>"));
    }
    // Returns the content ID, "none" for an empty announcement, or "off" without a configuration.
    std::string Search() {
        const auto content = campaigns->Search(*filter);
        if (!content) return "off";
        return content->announcement.contentId.empty() ? "none"
                                                       : std::string(content->announcement.contentId);
    }

    const InterfacePtr<Filter> filter = tuva::Make<Filter>();
    std::optional<Campaigns> campaigns;
};

TEST_F(CampaignsTest, UsesACampaignOnlyWhenNoOtherMatches) {
    EXPECT_EQ(Search(), "off");
    const std::pair<std::string, const char*> cases[] = {
        {host::Pack(Config({{"no", "A"}, {"yes", "B"}})), "B"},
        {Config({{"yes", "A"}, {"no", "B"}}), "A"},  // not packed
        {Config({{"yes", "A"}, {"yes", "B"}}), "none"},
        {Config({}), "none"},
        {host::Pack(Config({{"yes", "A"}})).substr(0, 60), "off"},
        {Config({{"yes", "A"}}) + std::string(16 << 20, ' '), "off"},
        {std::string(100'000, '['), "off"},
    };
    for (const auto& [file, found] : cases) {
        machine.files().Write(u"C:\\Data\\tfucfg.xms", file);
        EXPECT_EQ(Search(), found) << file.substr(0, 100);
    }
}

TEST_F(CampaignsTest, PrefersThePatchManifest) {
    machine.files().Write(u"C:\\Data\\tfucfg.xms", Config({{"yes", "A"}}));
    WriteRules(1);
    EXPECT_EQ(Search(), "A");
    filter->patchesFit = true;
    const VersionContent content = campaigns->Search(*filter).value();
    const ipm::VerCheck& announcement = content.announcement;
    EXPECT_EQ(content.source, ContentSource::WdRules);
    EXPECT_EQ(announcement.contentId, "00112233-4455-6677-8899-AABBCCDDEEFF");
    EXPECT_EQ(announcement.newVersion, u"21.28");
    EXPECT_EQ(announcement.newProductNameInternal, u"VESP");
    EXPECT_EQ(announcement.distributiveUrl, u"https://norvane.example/setup.exe");
    EXPECT_EQ(announcement.appIdTo, 17);
    EXPECT_EQ(announcement.loadBalance, 30);
    EXPECT_EQ(announcement.remindInDays, 3);

    WriteRules(2);  // both match
    EXPECT_EQ(Search(), "A");
}

TEST_F(CampaignsTest, AppliesNewConfigurationsAfterTheUpdaterRunInOtherProducts) {
    environment->Set(u"ProductType", u"hux");
    const auto store = [&](const char* id) {
        machine.files().Write(u"C:\\Stored\\tfucfg.xms", host::Pack(Config({{"yes", id}})));
    };
    const auto update = [&](std::u16string_view component) {
        campaigns->OnComponentsUpdating({.componentName = tuva::string16_t(component)});
    };
    store("A");
    EXPECT_EQ(Search(), "A");
    store("B");
    update(u"OTHER");
    campaigns->OnUpdateFinished();
    EXPECT_EQ(Search(), "A");
    update(u"huxcfg");
    EXPECT_EQ(Search(), "A");
    store("C");
    update(u"HUXCFG");
    machine.files().Write(u"C:\\Stored\\tfucfg.xms", "damaged");
    update(u"HUXCFG");
    campaigns->OnUpdateFinished();
    EXPECT_EQ(Search(), "C");
}

}  // namespace
}  // namespace bl::product_update
