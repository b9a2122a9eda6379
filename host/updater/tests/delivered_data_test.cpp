/*
 * Tests data that arrives with updates: the ruvedor file, read through IRuvedorBase, and the
 * filters that decide whether settings apply to this product. The ruvedor tests write the file
 * into the data folder, start the product, and compare the returned lists. The data is loaded once
 * for each run, so a changed file needs a restart to be seen.
 */
#include <cstdlib>
#include <thread>

#include "bl/patches/targeting_rules.h"
#include "bl/updater/ruvedor_base.h"
#include "bl/updater/updatable_settings_filter.h"
#include "host/framework/packed_io.h"
#include "host/process/installation.h"
#include "testing/product/product_test.h"
#include "winapi/machine/files.h"

namespace host {
namespace {

using namespace product_platform;
using testing::ElementsAre;
using testing::FieldsAre;

const std::u16string kFile = PathIn(kDataFolder, u"ruvedor.xms");
// The second entry lacks two elements, has an empty one, and begins with the last. Fields must
// therefore be found by name, and missing ones stay empty. In total there are two entries and two
// flags, hence the count of 4 below.
const std::string kDocument = R"(<?xml version="1.0" encoding="utf-8"?>
<ruvedor>
  <entries>
    <entry><first>a</first><second>b &amp; c</second><third>12</third><fourth>ü</fourth></entry>
    <entry><fourth>d</fourth><second/></entry>
  </entries>
  <flags><entry><name>e</name><flag>1</flag></entry><entry><name>f</name><flag>0</flag></entry></flags>
</ruvedor>)";

struct RuvedorTest : ProductTest {
    RuvedorData Data() {
        // The old entry must disappear, which shows that GetData replaces the lists even when it
        // has nothing to return.
        RuvedorData data{.entries = {{"stale"}}};
        EXPECT_EQ(Get<IRuvedorBase>()->GetData(data), tuva::sOk);
        return data;
    }
    std::size_t CountEntries() {
        const RuvedorData data = Data();
        return data.entries.size() + data.flags.size();
    }
};

TEST_F(RuvedorTest, ReadsEntriesFromAGzipFile) {
    machine.files().Write(kFile, kDocument);
    const std::string path = "'" + machine.files().NativePath(kFile).string() + "'";
    // Uses the gzip program instead of Pack, to show that files packed by other tools can be read.
    // It adds ".gz" to the name, so the file is moved back.
    ASSERT_EQ(std::system(("gzip " + path + " && mv " + path + ".gz " + path).c_str()), 0);
    // Makes sure that the file really is compressed; otherwise the test would prove nothing.
    ASSERT_NE(machine.files().Read(kFile), kDocument);
    Start();
    const RuvedorData data = Data();
    EXPECT_THAT(data.entries, ElementsAre(FieldsAre("a", "b & c", "12", "ü"), FieldsAre("", "", "", "d")));
    EXPECT_THAT(data.flags, ElementsAre(FieldsAre("e", 1), FieldsAre("f", 0)));
}

TEST_F(RuvedorTest, LoadsTheFileOnceForConcurrentCallers) {
    machine.files().Write(kFile, Pack(kDocument));
    Start();
    const auto base = Get<IRuvedorBase>();
    std::jthread other;
    // Starts the second caller while the first is about to read the file, so that both need the
    // data before it is loaded.
    machine.Before("ReadFile", [&] { other = std::jthread([&] { EXPECT_EQ(CountEntries(), 4); }); });
    EXPECT_EQ(CountEntries(), 4);
    other.join();
    const std::string traces = Traces();
    ASSERT_THAT(traces, HasSubstr("Load component data"));
    // The first and the last occurrence are the same, so the file was loaded once.
    EXPECT_EQ(traces.find("Load component data"), traces.rfind("Load component data"));
}

TEST_F(RuvedorTest, ReturnsEmptyListsWhenTheFileIsMissingOrInvalid) {
    Start();
    EXPECT_EQ(CountEntries(), 0);
    EXPECT_THAT(Traces(), HasSubstr("Failed to load ruvedor base. Path = %Data%\\ruvedor.xms"));
    machine.files().Write(kFile, Pack(kDocument));
    Settle();
    // The file exists by now, but the failed attempt counts for the whole run.
    EXPECT_EQ(CountEntries(), 0);

    std::string badFlag = kDocument;
    // 256 is one more than a byte can hold. A single bad value makes the whole file invalid.
    badFlag.replace(badFlag.find("<flag>0"), 7, "<flag>256");
    // In turn: packed data that is cut off, intact packing around incomplete XML, the bad flag,
    // and a valid document followed by 16 MiB of spaces, which is small when packed but too large
    // once unpacked.
    for (const std::string& file : {Pack(kDocument).substr(0, 100), Pack(kDocument.substr(0, 250)),
                                    Pack(badFlag), Pack(kDocument + std::string(16 << 20, ' '))}) {
        machine.files().Write(kFile, file);
        Restart();
        EXPECT_EQ(CountEntries(), 0);
    }
}

using UpdatableSettingsFilterTest = ProductTest;

TEST_F(UpdatableSettingsFilterTest, RequiresAllKnownFiltersToMatchTheProduct) {
    Start();
    const auto filter = Get<IUpdatableSettingsFilter>();
    EXPECT_EQ(filter->CheckFilters({}), tuva::sOk);
    // An unknown filter such as "Colour" is ignored. The next line shows that "!" negates a value.
    EXPECT_EQ(filter->CheckFilters({{u"Colour", u"red"}, {u"ProductType", u"vesp"}}), tuva::sOk);
    EXPECT_EQ(filter->CheckFilters({{u"Colour", u"red"}, {u"ProductType", u"!vesp"}}), tuva::sFalse);

    const IUpdatableSettingsFilter::Filters german{{u"Localization", u"de*"}, {u"ProductType", u"vesp"}};
    EXPECT_EQ(filter->CheckFilters(german), tuva::sFalse);
    Run("locale de");
    // The new locale counts without a restart, and "de*" matches it as a pattern.
    EXPECT_EQ(filter->CheckFilters(german), tuva::sOk);

    EXPECT_EQ(filter->CheckMetadata({.product_types = {u"vesp"}}), tuva::sOk);
    EXPECT_EQ(filter->CheckMetadata({.product_types = {u"other"}}), tuva::sFalse);
    // A malformed version is an error, whereas a mismatch gives sFalse, which is a success code.
    // Callers have to tell the two apart.
    EXPECT_TRUE(Failed(filter->CheckMetadata({.os_versions = {u"no version"}})));
}

}  // namespace
}  // namespace host
