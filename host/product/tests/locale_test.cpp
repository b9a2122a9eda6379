#include "testing/product/product_test.h"
#include "winapi/machine/calls.h"

namespace host {
namespace {

using LocaleTest = ProductTest;

TEST_F(LocaleTest, TranslatesTheStartMenuWhenTheLanguageChanges) {
    Start();
    const std::string english = Run("shortcuts");
    EXPECT_EQ(Run("locale it"), "locale: unknown language \"it\"; the choices are en-US, de, fr\n");
    EXPECT_EQ(Run("locale de-DE"), "The product's language is de.\n");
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

TEST_F(LocaleTest, CompletesAFailedLanguageChangeAtTheNextStart) {
    Start();
    const std::string english = Run("shortcuts");
    auto before = winapi::CountCalls();
    Run("locale fr");
    auto calls = winapi::CountCalls();
    const std::string french = Run("shortcuts");
    // On a busy computer, testing all calls takes minutes, so only VESP_THOROUGH=1 does that. Each shortcut
    // needs three writes, so every fourth call covers all kinds.
    const int step = std::getenv("VESP_THOROUGH") ? 1 : 4;
    for (const char* function : {"RegSetValueExW", "MoveFileW", "FindFirstFileExW", "GetFileAttributesW"}) {
        const int last = calls[function] - before[function];
        ASSERT_GT(last, 1) << function;
        for (int call = 2; call <= last; call += step) {  // the first write stores the language
            Run("locale en");
            ASSERT_EQ(Run("shortcuts"), english);
            machine.Fail(function, {.error = 112, .call = call});
            Run("locale fr");
            Restart();
            ASSERT_EQ(Run("shortcuts"), french) << function << " " << call;
        }
    }
}

}  // namespace
}  // namespace host
