// What a folder brings into the host. The build joins the tables of all folders.
//
//   // package.cpp of the folder "news"
//   namespace host::news {
//   constexpr Variable kVariables[] = {{u"NewsUrl", u"https://news.norvane.example"}};
//   constexpr Command kCommands[] = {{"news", "[TEXT]", "publishes an item", &Publish}};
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

// %Name% in the product's texts.
struct Variable {
    std::u16string_view name;
    std::u16string_view value;
};

// A line "Name=value" of host.ini. `set` throws std::runtime_error for a bad value.
struct Option {
    std::string_view name;
    std::string_view value;  // as --help shows it
    std::string_view help;
    void (*set)(Host& host, std::string_view value);
};

using Arguments = std::span<const std::string>;  // the words after the name of a command

// A folder may have several of one name; the first whose words fit is run.
struct Command {
    std::string_view name;
    // What may follow the name; the console refuses everything else.
    //   reset       this word          [ID]       may be missing      on|off         one of these words
    //   ID          any word           TEXT...    one word or more    off | hide ID  one of these phrases
    std::string_view words;
    std::string_view help;  // a few words, for the list
    // Throws std::runtime_error with one plain line about what went wrong.
    void (*run)(Console& console, Arguments arguments);
    std::string_view details = {};  // what "help NAME" adds, in lines
    // The product may ask its user first. Then the command gives the console back, and ends after his answer.
    bool mayPrompt = false;
};
inline constexpr bool kMayPrompt = true;

struct StatusLine {
    std::string_view label;
    // Each of its lines is shown with the label; empty: none. A name from outside is a PrintableName here.
    std::string (*text)(Console& console);
    int rank = 100;  // lower ones first, equal ones by label
};

// The members stand in the order of a life of the service. Each step is taken for all folders before the next
// one, and no folder may rely on their order within a step: it gets a neighbour's object by Host::Get.
struct Package {
    tuva::RecordList records = {};  // those of the host's interfaces; the module lists its own

    // The installation. It adds what the machine lacks, at every start.
    std::span<const Variable> variables = {};
    void (*install)() = nullptr;

    void (*serve)(Host& host) = nullptr;  // services, sources of events, runners of tasks
    void (*defineSettings)(Host& host) = nullptr;
    std::span<const Option> options = {};

    // Of the product. To throw in the first two fails the start; the third runs after a failed start too.
    void (*beforeStart)(Host& host) = nullptr;
    void (*afterStart)(Host& host) = nullptr;
    void (*beforeStop)(Host& host) = nullptr;
    // Returns when the folder's own threads have nothing to do; false at the deadline. It is called again
    // until it returns true, so it can look for what its threads wait for.
    bool (*settle)(Host& host, Deadline deadline) = nullptr;

    // The console.
    std::string_view subject = {};  // the heading of its commands
    std::span<const Command> commands = {};
    std::span<const StatusLine> status = {};
    void (*openConsole)(Console& console) =
        nullptr;                                 // before the start: windows of the user interface, texts
    void (*listen)(Console& console) = nullptr;  // after it, before the user interface comes
};

using Packages = std::span<const Package* const>;

// Of all folders: for the program and for tests of the whole product, which link host_packages.
Packages AllPackages();

}  // namespace host
