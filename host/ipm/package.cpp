/*
 * Connects the message engine with the host and offers the "content" command. The engine starts
 * when the locator starts its component, and is closed before the host stops, so that no transfer
 * outlives the product. The command doesn't call the engine but the product's own service, so it
 * shows what the product itself would get. With a second argument, it first requests an update and
 * waits for the host to settle, which includes the engine's transfers.
 */
#include "host/process/package.h"

#include "bl/ipm/ipm_service.h"
#include "bl/ipm/news_items.h"
#include "default_content.h"
#include "engine.h"
#include "host/console/console.h"
#include "host/http/login.h"
#include "host/process/require.h"
#include "host/process/settings.h"
#include "tuva/host/json.h"

namespace host::ipm {
namespace {

using namespace ::ipm;
using tuva::InterfacePtr;
using tuva::result_t;

constexpr std::chrono::seconds kPatience{30};  // then the console accepts commands again

void DefineSettings(Host& host) {
    host.services->Define(Named(ipm_pdk::kIpmService, tuva::any_struct_t(ipm_pdk::IpmSettings())));
    // The settings are read when the component starts, not here, so changes made in between still
    // count.
    host.locator->SetStart(ipm_pdk::IIpmComponent::kIid, [&host] {
        host.Get<Engine>().Start(
            Cast<ipm_pdk::IpmSettings>(host.services->GetStartSettings(ipm_pdk::kIpmService)));
    });
}

tuva::SerId TypeNamed(std::string_view word) {
    if (word == "news") return NewsItem::kSerId;
    if (word == "config") return AppConfigSettings::kSerId;
    return tuva::SerId{OptionNumber(word)};
}

void RequireReady(result_t result) {
    // Must come before the general check, which would report this common case without its reason.
    Require(result != tuva::eNotReady, "the service isn't ready: the license agreement isn't accepted");
    Require(result);
}

// The status stays `Updating` until a callback replaces it, which is how `AskServer` recognizes an
// unfinished update.
struct Answer final : tuva::Implements<IContentAsyncCallback> {
    result_t OnContentReady(IContentArray*) override {
        return status = IpmContentUpdateStatus::UpToDate, tuva::sOk;
    }
    result_t OnContentIsNotAvailable(IpmContentUpdateStatus why) override { return status = why, tuva::sOk; }

    std::atomic<IpmContentUpdateStatus> status = IpmContentUpdateStatus::Updating;
};

void AskServer(Console& console, IIpmService& service, tuva::SerId type) {
    const auto answer = tuva::Make<Answer>();
    RequireReady(service.GetUpdatedCustomizableContentAsync(type, nullptr, answer.get(), nullptr));
    // The result of the wait isn't needed: after 30 seconds without an answer, the status is still
    // `Updating`, and the stored content is listed anyway.
    console.host.Settle(kPatience);
    Require(answer->status != IpmContentUpdateStatus::UpdateError,
            "the update failed; the old content remains");
    if (answer->status == IpmContentUpdateStatus::Updating) console.Say("The update isn't finished yet.");
}

void ListContent(Console& console, Arguments arguments) {
    const tuva::SerId type = TypeNamed(arguments[0]);
    const auto service = tuva::Get<IIpmService>(*console.host.locator);
    if (arguments.size() > 1) AskServer(console, *service, type);

    InterfacePtr<IContentArray> contents;
    RequireReady(service->GetCustomizableContent(type, nullptr, contents));
    // The service can succeed and still return no array.
    if (!contents) return console.Say("No content of this type.");
    InterfacePtr<IContent> item;
    // There is no count to ask for; the first index that fails ends the list.
    for (std::uint32_t index = 0; Succeeded(contents->GetItem(index, item)); ++index) {
        tuva::any_struct_t content;
        Require(item->GetContent(content));
        console.Say(tuva::WriteObjectAsJson(*console.host.locator, content.view()));
    }
}

constexpr Command kCommands[] = {
    {"content", "TYPE [update]", "List the vendor's content for this installation", ListContent,
     "TYPE is news, config, or the ID of a type. Each item is a line of JSON.\n"
     "\"update\" first asks the server, unless the connection is paid. The server is\n"
     "https://ipm.norvane.example/index.json; to provide it, use Route in host.ini (see --help)."},
};

}  // namespace

extern const Package kPackage{
    .records = tuva::kRecords<ipm_pdk::IpmSettings>,
    .install = InstallDefaultContent,
    .serve = [](Host& host) { host.Serve<Engine>(); },
    .defineSettings = DefineSettings,
    .beforeStop = [](Host& host) { host.Get<Engine>().Close(); },
    .settle =
        [](Host& host, Deadline deadline) {
            // A transfer that waits for a login can't end before the user acts, so the host counts
            // as settled then.
            return host.Get<Engine>().AwaitTransfers(deadline) || http::IsLoginAwaited(host);
        },
    .subject = "Messages",
    .commands = kCommands,
};

}  // namespace host::ipm
