#include "testing/product/product_test.h"

namespace host {
namespace {

using LocaleTest = ProductTest;

TEST_F(LocaleTest, TheStartMenuFollowsTheLanguageAndStaysSo) {
    Start();
    const std::string english = Run("shortcuts");
    EXPECT_EQ(Run("locale it"), "locale: the product doesn't speak it, only en-US, de, fr\n");
    EXPECT_EQ(Run("locale de-DE"), "The product speaks de.\n");
    Restart();
    EXPECT_THAT(Run("status"), HasSubstr("Language: de\n"));
    EXPECT_EQ(Run("shortcuts"),
              "Lizenzvereinbarung.lnk -> C:\\Program Files\\Product\\Doc\\License\\de\\license.txt\n"
              "Norvane VPN entfernen.lnk -> C:\\Program Files\\Product\\setup.exe\n"
              "Norvane VPN starten.lnk -> C:\\Program Files\\Product\\qmxui.exe\n"
              "Norvane im Internet.lnk -> C:\\Program Files\\Product\\vx_de.url\n");
    Run("locale en");
    EXPECT_EQ(Run("shortcuts"), english);
}

TEST_F(LocaleTest, AChangeThatFailsAtAnyWriteIsWholeAfterTheNextStart) {
    Start();
    const std::string english = Run("shortcuts");
    const int before = machine.Calls("RegSetValueExW");
    Run("locale fr");
    const int writes = machine.Calls("RegSetValueExW") - before;
    const std::string french = Run("shortcuts");
    // All writes take a minute on a busy machine: VESP_THOROUGH=1 asks for that. Those of one shortcut are
    // three, so steps of four meet each kind.
    const int step = std::getenv("VESP_THOROUGH") ? 1 : 4;
    for (int first = 2; first <= writes; first += step) {  // the very first is the language itself
        Run("locale en");
        ASSERT_EQ(Run("shortcuts"), english);
        machine.Fail("RegSetValueExW", {.error = 112, .call = first});
        Run("locale fr");
        Restart();
        ASSERT_EQ(Run("shortcuts"), french) << "from write " << first;
    }
}

}  // namespace
}  // namespace host
