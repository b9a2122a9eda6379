/*
 * Checks the names of report files in both directions: how names are recognised, and how new ones
 * are built. Classification runs a name through a list of matchers, and the result holds the type,
 * the process tag and the process id. The names that are built depend on product values in the
 * simulated registry, on the clock and on the time zone, so those tests set values step by step
 * and later checks rely on earlier ones. The last part selects the traces that belong to given
 * dumps by tag, process id and creation time.
 */
#include "disk.h"
#include "dump_names.h"
#include "matchers.h"
#include "testing/machine_fixture.h"
#include "tuva/text.h"
#include "winapi/machine/clock.h"

namespace bl::error_reports {
namespace {

using namespace report_file_type;
using testing::ElementsAre;
using tuva::DateTime;

struct ReportNamesTest : MachineFixture {
    // The search ends at the first matcher that accepts the name. If none does, found keeps its
    // defaults, with type 0.
    static FoundReportFile Classify(const Matchers& matchers, std::u16string_view name) {
        FoundReportFile found;
        std::ignore =
            std::ranges::any_of(matchers, [&](const auto& each) { return each->Match(name, found); });
        return found;
    }
};

// The cases without a type must not be recognised. They include a process id one above the 32-bit
// maximum, a version with three parts, a name where another character replaces the dot of
// "qmx.exe", and a lone surrogate. Case and a leading folder make no difference.
TEST_F(ReportNamesTest, ClassifiesReportFilesByName) {
    const struct {
        std::u16string_view name;
        std::uint32_t type = 0;
        std::u16string_view tag = {};
        std::uint32_t value = 0;
    } cases[] = {
        {u"d.1.2.3.4_01.05_09.00_12.dump.ZIP", ReportArchiveFile},
        {u"D.1.2.3.4_01.05_09.00_12.dumpwriter.log", DumpWriterLog},
        {u"T.1.PERF.FULL.etl", PerformanceTrace},
        {u"D.1.2.3.4_01.05_09.00_12.WER.full.dmp.stat", DumpStatistics},
        {u"D.1.2.3.4b_01.05_09.00_012.srv.full.dmp", Dump, u"SRV", 12},
        {u"DBH.1.2.3.4_01.05_09.00_12.UI.full.dmp", Dump, u"UI", 12},
        {u"QOT.1.2.3.4_01.05_09.00_4294967295.GUI.dmp", Dump, u"GUI", 0xFFFFFFFF},
        {u"C:\\Logs\\QMX.exe.7.dmp", Dump, u"WER", 7},
        {u"qmx.exe.7.dmp.stat", DumpStatistics, u"WER", 7},
        {u"T.1.2.3.4_01.05_09.00_12.SRV.0.log", Trace, u"SRV", 12},
        {u"T.1.2.3.4_01.05_09.00_12.PERF.HAND.etl", Trace, u"PERF", 12},
        {u"T.1.2.3.4.DRV.0.etl", Trace, u"DRV"},
        {u"T.1.2.3.4_gui_2026-01-05T0900.12_0001.log", Trace, u"GUI", 12},
        {u"troubleshoot_5.1.2026_9.0.0.log", Trace},
        {u"TFUINST.1.2.3.4_01.05_09.00_012.SYSINFO.TXT", InstallerLog},
        {u"TFUCLEAN.1.2.3.4_01.05_09.00_012.INST.MINI.INSTLOG", InstallerCleanupLog},
        {u"qmxXexe.7.dmp"},
        {u"qmx.exe.7.dmp.old"},
        {u"qmx.exe.4294967296.dmp"},
        {u"T.1.2.3.4_01.05_09.00_99999999999999999999999.SRV.log"},
        {u"T.1.2.3_01.05_09.00_12.SRV.log"},
        {u"\xD800"},
    };
    const Matchers matchers = MakeReportFileMatchers(tracer.get(), u"TPRIVATE1", u"D", {u"qmx.exe"}, u"DBH");
    for (const auto& test : cases) {
        SCOPED_TRACE(tuva::text::Utf16ToUtf8(test.name));
        const FoundReportFile found = Classify(matchers, test.name);
        EXPECT_EQ(found.type, test.type);
        EXPECT_EQ(found.tag, test.tag);
        EXPECT_EQ(found.tagValue, test.value);
    }
}

TEST_F(ReportNamesTest, SkipsOnlyPatternsWithAnInvalidPrefix) {
    // The parenthesis in the second prefix makes a regular expression invalid. The valid prefix
    // "D" shares that pattern and is lost with it, while the pattern for process names still
    // works.
    const Matchers matchers = MakeReportFileMatchers(tracer.get(), u"T", u"D(", {u"qmx.exe"}, u"D");
    EXPECT_THAT(tracer->lines(), ElementsAre(testing::HasSubstr("Invalid report file pattern ^(?:D(|")));
    EXPECT_EQ(Classify(matchers, u"D.1.2.3.4_01.05_09.00_12.SRV.dmp").type, 0u);
    EXPECT_EQ(Classify(matchers, u"qmx.exe.7.dmp").type, Dump);
}

TEST_F(ReportNamesTest, PutsVersionHotfixAndLocalTimeIntoDumpNames) {
    // Windows defines UTC as local time plus the bias, so -60 puts local time an hour ahead: 13:05
    // becomes 14.05 in the name.
    machine.clock().SetZone({.Bias = -60});
    const DateTime time = tuva::datetime::FromSystemTime({2024, 3, 0, 7, 13, 5, 0, 0});
    // Without a time its part is left out, and the process id is padded to three digits.
    EXPECT_EQ(BuildCrashDumpName(u"VESP", u"x", 7, {}), u"VESP.21.26.0.0_007.x");

    SetProductValue(u"ProductVersion", u"21.3.10.391");
    SetProductValue(u"ProductHotfix", u"z");
    // This hotfix takes precedence over the "z" above, and "b.a" is reduced to "b". With the
    // product type set below, "z" is used instead.
    machine.registry().SetText(u"HKLM\\Software\\NorvaneLab\\QMX21.26\\data", u"ProductHotfix", u"b.a");
    EXPECT_EQ(BuildCrashDumpName(u"VESP", u"abc.full.dmp", 1234, time),
              u"VESP.21.3.10.391b_03.07_14.05_1234.abc.full.dmp");
    SetProductValue(u"ProductType", u"wend");
    // A fourth part of 4294967295 is left out of the name. A version with too few parts becomes
    // 0.0.0, and the hotfix is dropped too.
    SetProductValue(u"ProductVersion", u"1.2.3.4294967295");
    EXPECT_EQ(BuildCrashDumpName(u"P", u"x", 7, {}), u"P.1.2.3z_007.x");
    SetProductValue(u"ProductVersion", u"1.2.3");
    EXPECT_EQ(BuildCrashDumpName(u"P", u"x", 7, {}), u"P.0.0.0_007.x");

    // A raw name has exactly two non-empty parts before the number, and ".dmp" in either case
    // after it.
    EXPECT_EQ(GetRawDumpProcessId(u"a.b.12.DMP"), 12u);
    for (const auto* name : {u"a.b.12.full.dmp", u".b.12.dmp", u"a.b.x.dmp", u"a.12.dmp"})
        EXPECT_FALSE(GetRawDumpProcessId(name));
}

TEST_F(ReportNamesTest, DerivesPrefixesFromTheProductType) {
    for (const auto& [type, prefix] : {std::pair{u"", u"VX"}, {u"HUX", u"DOV"}, {u"vesp", u"VESP"}}) {
        SetProductValue(u"ProductType", type);
        EXPECT_EQ(DefaultProductPrefix(), prefix);
    }
    // The product type is still "vesp" from the last round of the loop.
    EXPECT_EQ(DefaultDumpPrefix(), DefaultProductPrefix());
    SetProductValue(u"DumpPrefixOverride", u"OWN");
    EXPECT_EQ(DefaultDumpPrefix(), u"OWN");
}

// The creation time is given in plain ticks, so small numbers are enough to express an order.
CollectedReportFile File(std::uint32_t type, const char16_t* tag, std::uint32_t id, std::uint64_t created) {
    return {{.type = type}, DateTime(created), tag, id};
}

TEST(RelatedFiles, IncludesTheLastEarlierTraceOfOtherProcesses) {
    const CollectedFiles traces = {
        File(Trace, u"SRV", 10, 90), File(Trace, u"SRV", 20, 11), File(Trace, u"GUI", 10, 12),
        File(Trace, u"GUI", 30, 13), File(Trace, u"GUI", 31, 50), File(Trace, u"DRV", 0, 14),
        File(Trace, u"DRV", 0, 15),  File(Trace, u"DRV", 0, 60),
    };
    // The selection removes files from the list it gets, so each call works on a copy. The
    // creation times are all different and identify the traces.
    const auto relatedTo = [&](const CollectedFiles& dumps) {
        CollectedFiles files = traces;
        SelectFilesRelatedToDumps(SummarizeDumps(dumps), files);
        std::vector<std::uint64_t> created;
        for (const auto& file : files) created.push_back(file.createTime.ticks());
        return created;
    };
    // Trace 90 has the tag and id of a dump, so its later time doesn't matter. For the other tags,
    // the dump at 50 sets the limit: the last earlier GUI trace is 13, as the one at 50 isn't
    // earlier. Both DRV traces before it have the same id, so both stay.
    EXPECT_THAT(relatedTo({File(Dump, u"SRV", 10, 70), File(Dump, u"XYZ", 10, 50)}),
                ElementsAre(90, 13, 14, 15));
    EXPECT_THAT(relatedTo({File(Dump, u"SRV", 10, 50), File(Dump, u"SRV", 20, 5)}),
                ElementsAre(90, 11, 13, 14, 15));
    // With the tag WER the process id alone decides, so the SRV and GUI traces of process 10 are
    // taken. Nothing was created before 5.
    EXPECT_THAT(relatedTo({File(Dump, u"WER", 10, 5)}), ElementsAre(90, 12));
    // For system dumps, the traces created up to the later dump are taken whatever their process,
    // including the one at 13 itself.
    EXPECT_THAT(relatedTo({File(SystemCrashDump, u"", 0, 13), File(SystemCrashDump, u"", 0, 5)}),
                ElementsAre(11, 12, 13));
}

}  // namespace
}  // namespace bl::error_reports
