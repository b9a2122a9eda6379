/*
 * Checks that a user's application rules survive when shipped rules are merged in and application
 * ids are recalculated. The test stores settings that refer to a game by an outdated id, ships a
 * file with another rule, and runs the merge, the id repair and the storing step in that order.
 * ExpectRepaired then reads the result through the task manager, once directly and once after a
 * restart. A second test pins the ids themselves.
 */
#include "bl/migration/parental_control.h"
#include "bl/migration/profile_tree.h"
#include "ostrel/records/profile.h"
#include "testing/product/product_test.h"
#include "tuva/host/application_ids.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace bl::upgrade;
using namespace ost;

constexpr std::uint64_t kTrusted = 0x80000010, kOldId = 77;
// The two ids must differ, so that the merged list shows which rule came from the user and which
// was shipped.
constexpr std::uint32_t kOwnRule = kHipsUserPrefix + 1, kNewRule = 2;
constexpr char16_t kGame[] = u"C:\\Games\\Game.exe";

// Settings with a group, a resource, and a rule.
HipsSettings Settings(std::uint32_t ruleId, std::uint64_t application) {
    // The rule ties an application to resource 10. The caller must make sure that `application` is
    // the group or gets added below it.
    HipsSettings settings;
    HipsApplication& group = settings.applications.children.emplace_back();
    group.id = kTrusted, group.parentId = HipsApplication::kRoot, group.name = u"VXAppTrusted";
    HipsResource& resource = settings.resources.children.emplace_back();
    resource.id = 10, resource.parentId = HipsResource::kRoot, resource.details = HipsPathDetails().Clone();
    HipsRule& rule = settings.rules.emplace_back();
    rule.id = ruleId, rule.applicationId = application, rule.resourceId = resource.id;
    return settings;
}

struct RepairTest : ProductTest {
    void AddProfile(std::u16string_view name, const Serializable& settings) {
        cProfileEx profile;
        profile.name = profile.type = String(name);
        profile.cfg.settings = settings.Clone();
        host().framework->AddProfile("Product", std::move(profile));
    }

    void Ship(const HipsSettings& settings) {
        RegistryKey registry;
        WriteRecord(settings, registry);
        Blob bytes;
        ASSERT_EQ(SaveRegistry(registry, bytes), sOk);
        tuva::string16_t bases;
        ASSERT_EQ(host().environment->ExpandEnvironmentVars(u"%Bases%", bases), tuva::sOk);
        machine.files().MakeFolder(bases);
        // The file holds the bytes of a registry, although its name ends in xml.
        machine.files().Write(bases + u"\\hipsdb7.xml", std::string(bytes.begin(), bytes.end()));
    }

    template <class T>
    T Read(std::string_view profile) {
        T record;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo(profile, record), sOk);
        return record;
    }

    std::uint64_t IdOf(std::u16string_view name) {
        std::uint64_t id = 0;
        EXPECT_EQ(Get<tuva::IApplicationIdCalculator>()->CalculateId(name, id), tuva::sOk);
        return id;
    }

    void ExpectRepaired() {
        // Computed anew instead of using kOldId, because the repair must have replaced 77 in all
        // three places.
        const std::uint64_t id = IdOf(kGame);
        const auto hips = Read<HipsSettings>("hips");
        EXPECT_EQ(hips.applications.children.at(0).children.at(0).name, kGame);
        EXPECT_EQ(hips.applications.children.at(0).children.at(0).id, id);
        // Stops here if the count is wrong, since the lines below index both rules.
        ASSERT_EQ(hips.rules.size(), 2);
        EXPECT_EQ(hips.rules[0].id, kOwnRule);
        EXPECT_EQ(hips.rules[0].applicationId, id);
        EXPECT_EQ(hips.rules[1].id, kNewRule);
        auto parctl = Read<ParCtlSettings>("ParCtl");
        EXPECT_EQ(Restrictions(parctl).at(0).id, id);
    }

    static tuva::vector_t<ParCtlAppEntry>& Restrictions(ParCtlSettings& parctl) {
        // Creates the user's item if needed, so the same helper serves to build the settings and
        // to read them. That's why it can't take a const record.
        return GetOrCreateUserItem(parctl, u"child")->settings.As<ParCtlUserSettings>()->restrictions;
    }
};

TEST_F(RepairTest, KeepsUserSettingsAfterMergeRepairAndRestart) {
    // The rule, the game and the restriction all start with id 77, so a repair that misses one of
    // them breaks the link.
    HipsSettings hips = Settings(kOwnRule, kOldId);
    HipsApplication& game = hips.applications.children[0].children.emplace_back();
    game.id = kOldId, game.parentId = kTrusted, game.name = kGame;
    ParCtlSettings parctl;
    Restrictions(parctl).emplace_back().id = kOldId;
    AddProfile(u"hips", hips);
    AddProfile(u"ParCtl", parctl);
    Ship(Settings(kNewRule, kTrusted));
    Start();

    tuva::IServiceLocator& locator = *host().locator;
    auto product = Read<cProfileEx>("Product");
    // Changes only `product` in memory, as does the next step. ApplyProfileConfigs then hands the
    // two named profiles to the task manager.
    ASSERT_TRUE(
        MergeHipsSettings(locator, host().tracer.get(), *FindProfileSettings(locator, product, "hips")));
    CoordinateHipsAppIds(locator, product);
    ApplyProfileConfigs(locator, host().framework->taskManager(), product, {u"hips", u"ParCtl"});
    ExpectRepaired();
    Restart();
    ExpectRepaired();
}

TEST_F(RepairTest, CalculatesStableApplicationIds) {
    // Case doesn't matter, even for "Ä". The values are fixed because stored rules refer to
    // applications by these ids.
    EXPECT_EQ(IdOf(u"C:\\Ä.EXE"), 0xF706B71F5C6E7006);
    EXPECT_EQ(IdOf(u"c:\\ä.exe"), 0xF706B71F5C6E7006);
    EXPECT_EQ(IdOf(u"ab"), 0x889C4407B545986A);
}

}  // namespace
}  // namespace host
