// Everything that a folder adds to the host. The build joins the tables of all folders.
//
//   // package.cpp of the folder "news"
//   namespace host::news {
//   constexpr Variable kVariables[] = {{u"NewsUrl", u"https://news.norvane.example"}};
//   constexpr Command kCommands[] = {{"news", "[TEXT]", "Publish an item", &Publish}};
//   extern const Package kPackage{
//       .variables = kVariables,
//       .serve = [](Host& host) { host.Serve<NewsServer>(); },
//       .subject = "News",
//       .commands = kCommands,
//   };
//   }
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "host/framework/thread_pool.h"
#include "tuva/record_list.h"

namespace host {

class Console;
class Host;

// A variable that the product reads as %Name%, for example in paths.
struct Variable {
    std::u16string_view name;
    std::u16string_view value;
};

// A line "Name=value" of host.ini. `set` throws std::runtime_error if the value is invalid.
struct Option {
    std::string_view name;
    std::string_view value;  // as shown by --help
    std::string_view help;
    void (*set)(Host& host, std::string_view value);
};

using Arguments = std::span<const std::string>;  // the words after the command's name

// If a folder repeats a name, the first command whose `words` match is run.
struct Command {
    std::string_view name;
    // The words that may follow the name. The console rejects all others.
    //   reset       this word          [ID]       optional            on|off         one of these words
    //   ID          any word           TEXT...    one or more words   off | hide ID  one of these phrases
    std::string_view words;
    std::string_view help;  // a few words for the list of commands
    // If this throws, the console describes the exception in one line.
    void (*run)(Console& console, Arguments arguments);
    std::string_view details = {};  // lines that "help NAME" adds
    // The product may ask the user first. The console accepts other lines until the user answers.
    bool mayPrompt = false;
};
inline constexpr bool kMayPrompt = true;

struct StatusLine {
    std::string_view label;
    // Each line is shown with the label; empty text isn't shown. Print external names as PrintableName.
    std::string (*text)(Console& console);
    int rank = 100;  // lowest first; equal ranks are sorted by label
};

// The steps from `install` to `beforeStop` run in this order, each for all folders before the next one. Don't
// rely on the order of folders within a step, but get their objects through Host::Get.
struct Package {
    tuva::RecordList records = {};  // records of the host's interfaces; the module lists its own

    // Installation. Each start adds what is missing on the machine.
    std::span<const Variable> variables = {};
    void (*install)() = nullptr;

    void (*serve)(Host& host) = nullptr;  // adds services, event sources, and task runners
    void (*defineSettings)(Host& host) = nullptr;
    std::span<const Option> options = {};

    // If one of the first two throws, Host::Start does, too. The third also runs after a failed start.
    void (*beforeStart)(Host& host) = nullptr;
    void (*afterStart)(Host& host) = nullptr;
    void (*beforeStop)(Host& host) = nullptr;
    // Waits until the folder's own threads are idle or need the user. Returns false at the deadline, and may
    // then be called again with a later one.
    bool (*settle)(Host& host, Deadline deadline) = nullptr;

    // The console.
    std::string_view subject = {};  // heading of the commands
    std::span<const Command> commands = {};
    std::span<const StatusLine> status = {};
    void (*openConsole)(Console& console) =
        nullptr;  // before the start: adds texts, and windows of the user interface
    void (*listen)(Console& console) = nullptr;  // after the start, before the user interface starts
};

using Packages = std::span<const Package* const>;

// Only for the program and tests of the whole product, which link host_packages.
Packages AllPackages();

}  // namespace host
