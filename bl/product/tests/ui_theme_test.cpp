/*
 * Checks which theme is read for a session's user from that user's registry hive, both through an
 * access token and under impersonation.
 */
#include "bl/product/ui_theme.h"

#include <gtest/gtest.h>

#include "tuva/testing.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/registry.h"
#include "winapi/sessions.h"

namespace product_platform {
namespace {

TEST(UiThemeTest, ReadsTheThemeOfTheSessionsUser) {
    winapi::Machine machine;
    const auto tracer = tuva::Make<tuva::testing::RecordingTracer>();
    winapi::HANDLE token;
    ASSERT_TRUE(winapi::WTSQueryUserToken(1, &token));
    {
        // Takes over the token handle. The inner block ends its life, and that of the
        // impersonation, before the open handles are counted below.
        const tuva::windows::AccessToken user(token);
        EXPECT_EQ(GetCurrentUiThemeMode(tracer, user), UiThemeMode::Light);
        EXPECT_EQ(tracer->lines().back(), "ThemeManager\tReturn Light theme by default.");

        const std::string sid = machine.accounts().Find(u"User")->sid;
        const std::u16string key = u"HKU\\" + std::u16string(sid.begin(), sid.end()) +
                                   u"\\Software\\NorvaneLab\\QMX21.26\\ThemeSettings";
        // The comparison is case-sensitive: "Dark" gives the dark mode, while "dark" falls back to
        // light.
        for (const auto& [theme, mode] : {std::pair{u"Dark", UiThemeMode::Dark},
                                          {u"dark", UiThemeMode::Light},
                                          {u"Light", UiThemeMode::Light}}) {
            machine.registry().SetText(key, u"CurrentTheme", theme);
            EXPECT_EQ(GetCurrentUiThemeMode(tracer, user), mode);
        }
        EXPECT_EQ(GetCurrentUiThemeMode(tracer, {}), UiThemeMode::Light);

        // ReadUserTheme gets no token, so it depends on the identity of the current thread.
        const tuva::windows::ImpersonationScope asUser(user);
        EXPECT_EQ(ReadUserTheme(nullptr).currentTheme, u"Light");
        EXPECT_EQ(ReadUserTheme(nullptr).theme, u"");
        // Theme and CurrentTheme are separate values: this one becomes "Dark" while the other was
        // last set to "Light".
        machine.registry().SetText(key, u"Theme", u"Dark");
        EXPECT_EQ(ReadUserTheme(nullptr).theme, u"Dark");
        // A missing Theme value is tolerated above, but one of the wrong type throws.
        machine.registry().SetNumber(key, u"Theme", 1);
        EXPECT_THROW(ReadUserTheme(nullptr), tuva::CheckResultFailedException);
    }
    EXPECT_EQ(machine.OpenHandles(), std::vector<std::string>());
}

}  // namespace
}  // namespace product_platform
