/*
 * Adds news to the host: a settings object, the two forms of the console's "news" command, and
 * short texts for news in balloons. `kPackage` hands all of them to the host. The commands fetch
 * their services as the host and then work as the user, whose SID selects the news or the
 * preferences. Errors inside leave through `Require`, before the console reports success.
 */
#include "host/process/package.h"

#include "bl/ipm/news.h"
#include "bl/ipm/user_preferences.h"
#include "host/console/console.h"
#include "host/notifications/balloons.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "host/security/approval.h"
#include "tuva/printable_name.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"

namespace host::news {
namespace {

using namespace ::ipm;
using tuva::InterfacePtr;

void DefineSettings(Host& host) {
    DefineSettingsObject(*host.locator, *host.services,
                         {.name = kUserPreferencesService,
                          .clsid = kUserPreferencesClass,
                          .defaults = tuva::any_struct_t(IpmNewsSettings()),
                          .isUsersChoice = true,
                          .restore = Restore<IpmNewsSettings>([](auto& imported, const auto& own) {
                              // An import replaces the news settings except for these two parts,
                              // which keep this installation's values.
                              imported.defaultUserSettings = own.defaultUserSettings;
                              imported.systemGlobalSettings = own.systemGlobalSettings;
                          })},
                         &IIpmUserPreferencesSettingsInit::ConstructWithSettings,
                         &IIpmUserPreferencesSettings::SetSettings);
}

// Runs `calls` as the user, like calls from the user interface. The user's SID selects the news.
void CallWithSid(const std::function<void(std::string_view userSid)>& calls) {
    CallAsUser([&] {
        tuva::windows::AccessToken caller;
        tuva::security::PrincipalId id;
        tuva::string8_t sid;
        // Must run inside `CallAsUser`: elsewhere the effective token would be the host's, and the
        // SID would select the wrong news.
        Require(tuva::windows::OpenEffectiveToken(caller));
        Require(caller.GetUserSid(id));
        Require(tuva::security::SidToString(id, sid));
        calls(sid);
    });
}

// Gives, for example, "a: Hello (unread)". The texts come from a server, so they are made
// printable first; a line break in them could otherwise imitate console output.
std::string LineOf(const GenericNewsItem& item) {
    std::string line = tuva::PrintableName(item.contentId);
    if (!item.text1.empty()) line += ": " + tuva::PrintableName(item.text1);
    return line + (item.isRead ? " (read)" : " (unread)");
}

void ListOrRead(Console& console, Arguments arguments) {
    const auto factory = tuva::Get<IIpmNewsProviderFactory>(*console.host.locator);
    // Declared outside the call, so that the list can be printed after the work as the user is
    // done.
    tuva::vector_t<GenericNewsItem> news;
    CallWithSid([&](std::string_view userSid) {
        InterfacePtr<IIpmNewsProvider> provider;
        Require(factory->GetIpmNewsProvider(userSid, provider));
        Require(provider->GetNews(news));
        // Without arguments the command only lists. Otherwise they are "read ID", which makes
        // `arguments[1]` the ID.
        if (arguments.empty()) return;
        const auto item =
            std::ranges::find(news, std::string_view(arguments[1]), &GenericNewsItem::contentId);
        Require(item != news.end(), "unknown news item " + arguments[1]);
        Require(provider->MarkNewsItemAsRead(*item));
    });
    if (!arguments.empty()) return console.Say("The item is marked as read.");
    if (news.empty()) console.Say("No news.");
    for (const GenericNewsItem& item : news) console.Say(LineOf(item));
}

void Choose(Console& console, Arguments arguments) {
    tuva::any_struct_t stored;  // the approval of these settings doesn't depend on their values
    Require(console.host.services->GetServiceSettings(kUserPreferencesService, stored));
    // Comes before the first change, so a refusal leaves the preferences as they were.
    RequireApprovedChange(console, stored);
    const auto storage = tuva::Get<IIpmUserPreferencesPersistentStorage>(*console.host.locator);
    const bool on = arguments[0] == "on";
    CallWithSid([&](std::string_view userSid) {
        InterfacePtr<IIpmUserPreferences> preferences;
        IpmNewsFlags flags;
        Require(storage->GetUserPreferences(userSid, preferences));
        // Reads the flags first, because storing them writes the whole record; starting from
        // defaults would reset the user's other flags.
        Require(preferences->GetUserSettings(flags));
        flags.enableNews = on;
        Require(preferences->SetUserSettings(flags));
    });
    console.Say(on ? "News is on." : "News is off.");
}

// Registers what balloons show in brackets for each kind of news record, for example "(a, b)" for
// a list of two items. A kind without an entry shows no brackets.
void DescribeRecords(Console& console) {
    auto& balloons = console.Get<Balloons>();
    balloons.Describe<GenericNewsItem>([](const GenericNewsItem& item) { return item.contentId; });
    balloons.Describe<NewsBalloonItem>([](const NewsBalloonItem& balloon) { return balloon.item.contentId; });
    balloons.Describe<NewsBalloonList>([](const NewsBalloonList& balloon) {
        return tuva::text::Join(balloon.items, ", ", &GenericNewsItem::contentId);
    });
}

// Both entries share one name and differ in their arguments. Only the second may prompt, since
// `Choose` asks for approval.
constexpr Command kCommands[] = {
    {"news", "[read ID]", "List the user's news, or mark an item as read", ListOrRead,
     "\"content news update\" gets news from the vendor's server."},
    {"news", "on|off", "Turn news on or off", Choose, "Some news appears even when news is off.", kMayPrompt},
};

}  // namespace

// `extern` is needed: a constant at namespace scope is otherwise visible only in its own source
// file.
extern const Package kPackage{
    .defineSettings = DefineSettings,
    .subject = "Messages",
    .commands = kCommands,
    .openConsole = DescribeRecords,
};

}  // namespace host::news
