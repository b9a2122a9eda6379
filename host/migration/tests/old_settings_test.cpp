/*
 * Checks the import of settings from version 21.25 by one upgrade rule, without the program's
 * commands. The fixture changes a running product, and its helpers save the profile tree as an old
 * registry, wrap it in XML, and apply it to another profile tree in memory. One test compares what
 * the rule carries over with what it leaves alone. The other feeds shortened and altered data
 * through the same path and checks that the target tree keeps its shape.
 */
#include <random>

#include "bl/migration/settings_dump.h"
#include "bl/migration/settings_file.h"
#include "bl/migration/version_rule.h"
#include "ostrel/records/bl_settings.h"
#include "ostrel/records/profile.h"
#include "ostrel/records/updater.h"
#include "testing/product/product_test.h"
#include "tuva/host/storage_tree.h"

namespace host {
namespace {

using namespace bl::upgrade;
using ost::Blob;
using ost::cProfileEx;

struct OldSettingsTest : ProductTest {
    void SetUp() override {
        Start();
        // Must be read before the changes below, because the tests use it as the unchanged target
        // of imports.
        fresh = Product();

        ost::cBLSettings product;
        product.proxy.host = u"proxy";
        product.passwordProtection.aclRules.emplace_back().principal = u"S-1-1-0";
        ost::UpdaterTaskSettings updater;
        updater.sources.emplace_back().address = u"mirror";
        ost::ITaskManager& tasks = host().framework->taskManager();
        ASSERT_EQ(tasks.SetProfileInfo("Product", product, nullptr, 0), ost::sOk);
        ASSERT_EQ(tasks.SetProfileInfo("Updater", updater, nullptr, 0), ost::sOk);
        ASSERT_EQ(tasks.EnableProfile("Protection", false, false, nullptr), ost::sOk);
        Settle();
    }

    cProfileEx Product() {
        cProfileEx product;
        EXPECT_EQ(host().framework->taskManager().GetProfileInfo("Product", product), ost::sOk);
        return product;
    }

    static Blob OldRegistry(const cProfileEx& product) {
        Blob registry;
        EXPECT_EQ(SaveRegistry(MakeSettingsRegistry(product, u"21.25", u"vesp"), registry), ost::sOk);
        return registry;
    }

    Blob File(const Blob& registry) {
        // The storage opens existing XML, so the buffer starts with an empty root element.
        Blob file{'<', 'r', '/', '>'};
        tuva::InterfacePtr<tuva::IStorage> root;
        tuva::Check(Get<tuva::IXmlStorageFactory2>()->CreateXmlStorageFromIO(
            tuva::CreateIOFromBuffer(file).get(), false, root));
        tuva::Check(tuva::storage::OpenNode(*root, "ostrelSettings")->SetValue("data", registry));
        tuva::Check(root->Flush());
        return file;
    }

    // Returns false if the registry can't be read or the rule fails. The rule writes to `product`
    // through the context `current`.
    bool ImportRegistry(std::span<const std::uint8_t> registry, cProfileEx& product) {
        std::shared_ptr<UpgradeContext> old, current;
        if (Failed(CreateRegContext(*host().locator, registry, old))) return false;
        // Whatever the parser accepts must also be printable, even when it was damaged.
        EXPECT_FALSE(DumpRegistryBytes(registry).empty());
        EXPECT_EQ(old->GetVersionCode(version), ost::sOk);
        EXPECT_EQ(CreateProfileContext(*host().locator, current, &product), ost::sOk);
        return Succeeded(VersionToVersionRule(21025, 21026, old, current, nullptr).Apply());
    }

    bool Import(std::span<const std::uint8_t> file, cProfileEx& product) {
        Blob registry;
        return Succeeded(tuva_settings_operations::LoadOstrelSettings(*host().locator, file, registry)) &&
               ImportRegistry(registry, product);
    }

    cProfileEx fresh;
    std::uint32_t version = 0;
};

const cProfileEx& Child(const cProfileEx& parent, std::u16string_view name) {
    // The child must exist, since the result of the search isn't checked. The reference points
    // into `parent`.
    return *std::ranges::find(parent.children, name, &cProfileEx::name);
}

TEST_F(OldSettingsTest, ImportsSettingsThatTheRulesKeep) {
    const cProfileEx changed = Product();
    // These two checks make sure that both trees differ, or the comparisons after the import would
    // prove nothing.
    ASSERT_EQ(Child(fresh, u"Protection").cfg.enabled, 1);
    ASSERT_NE(Compare(*Child(changed, u"Updater").cfg.settings, *Child(fresh, u"Updater").cfg.settings),
              ost::sOk);

    cProfileEx product = fresh;
    ASSERT_TRUE(Import(File(OldRegistry(changed)), product));
    EXPECT_EQ(version, 21025);
    EXPECT_EQ(product.cfg.settings.As<ost::cBLSettings>()->proxy.host, u"proxy");
    EXPECT_EQ(Compare(product.cfg, changed.cfg), ost::sOk);
    EXPECT_EQ(Child(product, u"Protection").cfg.enabled, 0);
    // The updater's settings were changed too, but the rule doesn't carry them over.
    EXPECT_EQ(Compare(Child(product, u"Updater"), Child(fresh, u"Updater")), ost::sOk);
}

TEST_F(OldSettingsTest, SurvivesIncompleteAndDamagedFiles) {
    cProfileEx small = Product();  // without the flags, which are most of its bytes
    small.cfg.settings.As<ost::cBLSettings>()->flagTable.groups.clear();
    const Blob registry = OldRegistry(small), file = File(registry);
    // The default seed gives the same sequence on every run, so failures can be repeated.
    std::mt19937 random;
    const auto damaged = [&](Blob bytes) {
        // Flips one to four bits: if random() % 4 is 3, i runs from 3 down to 0.
        for (int i = random() % 4; i >= 0; --i) bytes[random() % bytes.size()] ^= 1 << random() % 8;
        return bytes;
    };
    int imported = 0;
    for (int round = 0; round < 100; ++round) {
        cProfileEx product = fresh;
        // The length is always below the full size, so at least the last byte is cut off.
        EXPECT_FALSE(ImportRegistry(std::span(registry).first(random() % registry.size()), product));
        if (round % 5 == 0) {
            EXPECT_FALSE(Import(std::span(file).first(random() % file.size()), product));
            // The result may be either, depending on which bits were hit; only the checks at the
            // end of the round count.
            Import(damaged(file), product);
        }
        imported += ImportRegistry(damaged(registry), product);
        ASSERT_EQ(product.cfg.settings->GetTypeId(), ost::cBLSettings::kTypeId);
        ASSERT_EQ(product.children.size(), fresh.children.size());
    }
    EXPECT_GT(imported, 10);  // ensures that some damaged data passes the parser and reaches the rules
}

}  // namespace
}  // namespace host
