#include "web_forms.h"

#include <gtest/gtest.h>

#include "tuva/exception.h"

namespace host::shell {
namespace {

TEST(WebFormsTest, FindsPasswordFieldsInAnyMarkup) {
    const auto analyzer = tuva::Make<WebPageFormAnalyzer>();
    const auto isLogin = [&](std::string_view html) {
        tuva::InterfacePtr<tuva::IWebPageAnalysis> analysis;
        tuva::vector_t<tuva::string8_t> selectors;
        tuva::Check(analyzer->Analyze(html, analysis));
        return analysis->GetLoginSelectors(selectors) == tuva::sOk && !selectors.empty();
    };
    for (const char* html :
         {"<INPUT TYPE='PassWord'>", "<input\nname=\"a>b\" type = \"password\" />", "<input/type=password>",
          "<!--><input type=password>", "a < b <input type=password>",
          "<script>'<input>'</script ><input type=password>", "<p></p><input type=password type=text>"})
        EXPECT_TRUE(isLogin(html)) << html;
    for (const char* html : {"", "<", "<input", "<input type=password", "<input type=\"password>",
                             "<input type=text type=password>", "<inputs type=password>",
                             "<input data-type=password>", "<!-- <input type=password> -->",
                             "<script>'<input type=password>'</script>", "<textarea><input type=password>"})
        EXPECT_FALSE(isLogin(html)) << html;
    for (const std::string_view piece : {"<", "<!--", "<input type=", "<script>", "</", "<a b='"}) {
        std::string page;
        while (page.size() < 1 << 18) page += piece;
        EXPECT_FALSE(isLogin(page)) << piece;
    }
}

}  // namespace
}  // namespace host::shell
