// The theme that the user interface stores for its user.
#include "theme.h"

#include "bl/product/ui_theme.h"
#include "host/console/console.h"
#include "host/process/installation.h"
#include "host/process/of_product.h"
#include "tuva/windows/sessions.h"
#include "winapi/machine.h"
#include "winapi/machine/accounts.h"
#include "winapi/machine/registry.h"

namespace host::ui {
namespace {

constexpr char16_t kCurrentTheme[] = u"CurrentTheme";

std::u16string KeyOf(std::u16string_view user) {
    const std::string sid = winapi::Machine::Current().accounts().Find(user)->sid;
    return PathIn(PathIn(u"HKU", std::u16string(sid.begin(), sid.end())), kProductKey) + u"\\ThemeSettings";
}

void SayOrChooseTheme(Console& console, Arguments arguments) {
    winapi::Machine& machine = winapi::Machine::Current();
    winapi::Accounts& accounts = machine.accounts();
    tuva::windows::AccessToken user;
    Require(tuva::windows::GetSessionUserToken(accounts.Console(), user), "no user is logged on");
    if (!arguments.empty())
        machine.registry().SetText(KeyOf(accounts.Sessions().at(accounts.Console()).user), kCurrentTheme,
                                   arguments[0] == "dark" ? u"Dark" : u"Light");
    auto mode = product_platform::UiThemeMode::Light;
    {
        const auto provider = OfProduct<product_platform::IUiThemeProvider>(console.host);
        const tuva::windows::ImpersonationScope asUser(user);
        Require(provider->GetThemeMode(mode));
    }
    console.Say(mode == product_platform::UiThemeMode::Dark ? "The user interface is dark."
                                                            : "The user interface is light.");
}

}  // namespace

void InstallTheme() {
    winapi::Machine& machine = winapi::Machine::Current();
    for (const auto& [id, session] : machine.accounts().Sessions())
        if (const std::u16string key = KeyOf(session.user); !machine.registry().GetText(key, kCurrentTheme))
            machine.registry().SetText(key, kCurrentTheme, u"Light");
}

const Command kTheme{"theme", "[dark|light]", "Show or set the theme of the user interface",
                     SayOrChooseTheme};

}  // namespace host::ui
