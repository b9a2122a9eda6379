// Uses only what a real setup would get: command line, environment, files, pipe, named events, and registry.
// Defines the pipe's messages independently of the product, to check the product's definition.
#include "setup_program.h"

#include <cstring>
#include <optional>

#include "tuva/text.h"
#include "tuva/windows/handle.h"
#include "winapi/base.h"
#include "winapi/files.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/notices.h"
#include "winapi/registry.h"
#include "winapi/sync.h"

namespace host::setup {
namespace {

using namespace winapi;
using tuva::windows::Handle;

// --- Messages

std::string Number(DWORD number) {
    // Gives the four bytes in the machine's own order. On Windows the lowest comes first, so 407
    // becomes 97 01 00 00.
    return std::string(reinterpret_cast<const char*>(&number), sizeof(number));
}
std::string Flag(bool value) {
    return std::string(1, value ? '\1' : '\0');
}
// The length counts bytes, and no terminator follows: "Statement" becomes the number 9 and nine
// bytes.
std::string Narrow(std::string_view text) {
    return Number(static_cast<DWORD>(text.size())).append(text);
}
// The length counts UTF-16 units, not bytes: "setup" becomes the number 5 and ten bytes.
std::string Wide(std::u16string_view text) {
    return Number(static_cast<DWORD>(text.size()))
        .append(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
}

// A message from the service, read field by field.
struct Message {
    DWORD TakeNumber() {
        DWORD number = 0;
        // If fewer than four bytes are left, the missing ones count as zero, so reading past the
        // end gives 0 instead of failing.
        std::memcpy(&number, rest.data(), std::min(rest.size(), sizeof(number)));
        rest.erase(0, sizeof(number));
        return number;
    }
    std::u16string TakeText() {
        std::u16string text(std::min<std::size_t>(TakeNumber(), rest.size() / sizeof(char16_t)), u'\0');
        std::memcpy(text.data(), rest.data(), text.size() * sizeof(char16_t));
        rest.erase(0, text.size() * sizeof(char16_t));
        return text;
    }
    // What hasn't been taken yet. Taking a field cuts it off the front, so fields must be taken in
    // the order in which they were sent, the message's number first.
    std::string rest;
};

class Pipe {
public:
    explicit Pipe(const std::u16string& name)
        : handle_(CreateFileW(name.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, {})) {
    }

    explicit operator bool() const { return static_cast<bool>(handle_); }

    void Send(DWORD id, const std::string& fields) const {
        // The length covers the number and the fields but not itself. `Send(12, Flag(true))`
        // writes the length 5, the number 12 and one byte, nine bytes in all.
        const std::string payload = Number(id) + fields, message = Number(payload.size()) + payload;
        DWORD written;
        WriteFile(handle_.get(), message.data(), message.size(), &written, nullptr);
    }
    // Returns `std::nullopt` if the service has closed the pipe.
    std::optional<Message> Receive() const {
        // Reads the length first, since it tells how many bytes belong to the message that
        // follows.
        const auto length = ReadExact(sizeof(DWORD));
        if (!length) return std::nullopt;
        const auto payload = ReadExact(Message{*length}.TakeNumber());
        if (!payload) return std::nullopt;
        return Message{*payload};
    }

private:
    std::optional<std::string> ReadExact(std::size_t size) const {
        std::string bytes(size, '\0');
        // One read may return fewer bytes than asked for, so it repeats until the block is full. A
        // size of 0 reads nothing and gives an empty text.
        for (std::size_t done = 0; done < size;) {
            DWORD read = 0;
            if (!ReadFile(handle_.get(), bytes.data() + done, size - done, &read, nullptr))
                return std::nullopt;
            done += read;
        }
        return bytes;
    }

    const Handle handle_;
};

// --- Program

class Setup {
public:
    // The setup's behaviour comes from its own file: the values stored there when it was made
    // decide what it answers. `program_` is a reference, so the program must outlive this object.
    explicit Setup(const Program& program) : program_(program) {
        ReadImageFile(Machine::Current().files().Read(program.path), image_);
    }

    // The order matters. Showing the new version comes before the early crash and so isn't
    // affected by it, and neither that nor the installation for a user needs the pipe. With the
    // pipe open, "/c" selects the download, and its absence the installation.
    DWORD Run() const {
        if (Has(u"-newverwelcome")) return ShowNewVersion();
        if (ValueOf(kDies) == "early") return kDied;
        if (Has(u"/u")) return InstallForUser();
        const Pipe pipe(Variable(u"VX_SETUP_CH"));
        if (!pipe) return GetLastError();
        return Has(u"/c") ? Download(pipe) : Install(pipe);
    }

private:
    static constexpr DWORD kDied = 3;

    bool Has(std::u16string_view argument) const {
        return std::ranges::count(program_.arguments, argument) > 0;
    }
    std::string ValueOf(const char* name) const {
        const auto value = image_.values.find(name);
        return value == image_.values.end() ? std::string() : value->second;
    }
    DWORD NumberOf(const char* name, DWORD otherwise) const {
        const std::string value = ValueOf(name);
        // Base 0 accepts other notations: "0x10" is 16 and "010" is 8. A missing or empty setting
        // gives `otherwise`.
        return value.empty() ? otherwise : std::strtoul(value.c_str(), nullptr, 0);
    }
    std::u16string Variable(const char16_t* name) const {
        const auto value = program_.environment.find(name);
        return value == program_.environment.end() ? std::u16string() : value->second;
    }

    DWORD Download(const Pipe& pipe) const;
    DWORD Install(const Pipe& pipe) const;
    DWORD ShowNewVersion() const;
    DWORD InstallForUser() const;
    void InstallDrivers(const std::u16string& requestEvent, const std::u16string& startedEvent) const;
    std::u16string WriteLog(std::u16string_view name) const;
    void Report(DWORD category, DWORD errorCode, bool silent) const;

    const Program& program_;
    ImageFile image_;
};

DWORD Setup::Download(const Pipe& pipe) const {
    constexpr DWORD kNeedsProxyLogin = 6, kProxyRefuses = 407;
    const std::u16string login(tuva::text::Cast<tuva::string16_t>(ValueOf(kProxy)));
    bool loggedIn = login.empty();
    // Answers requests until the service closes the pipe, which is the normal end and gives exit
    // code 0.
    while (auto message = pipe.Receive()) {
        switch (message->TakeNumber()) {
            case 1: {
                // A late crash waits for the first request, so the service loses a setup that it
                // has already connected to.
                if (ValueOf(kDies) == "late") return kDied;
                // Without the right login, the answer is this status alone, with no files. The
                // service can then send a login in message 6 and repeat its request.
                if (!loggedIn) {
                    pipe.Send(4, Number(kNeedsProxyLogin) + Number(kProxyRefuses));
                    break;
                }
                // The number 1 asks for the version information, and any other for the product
                // itself. This changes only the file named in message 8.
                const bool isVersionInfo = message->TakeNumber() == 1;
                pipe.Send(5,
                          Narrow("Licence agreement") + Narrow("Statement") + Number(1 << 20) + Flag(true));
                pipe.Send(8,
                          Wide(isVersionInfo ? u"setup" : u"product") + Wide(u"") + Number(!isVersionInfo));
                // The status goes last, after the messages that describe the download. It is 0
                // unless the setting "status" says otherwise.
                pipe.Send(4, Number(NumberOf(kStatus, 0)) + Number(0));
                break;
            }
            case 6: {
                // The name is taken in a statement of its own, because it precedes the password in
                // the message. For "anna" and "secret" the joined text is "anna:secret", the form
                // that the setting "proxy" has.
                const std::u16string name = message->TakeText();
                loggedIn = name + u':' + message->TakeText() == login;
                break;
            }
        }
    }
    return 0;
}

DWORD Setup::Install(const Pipe& pipe) const {
    // Skips messages until number 9 comes. If the pipe closes first, the setup ends as if it had
    // crashed.
    auto message = pipe.Receive();
    while (message && message->TakeNumber() != 9) message = pipe.Receive();
    if (!message || ValueOf(kDies) == "late") return kDied;
    const std::u16string requestEvent = message->TakeText(), startedEvent = message->TakeText();
    const bool needsDrivers = ValueOf(kDrivers) == "yes";
    // The flag is the opposite of the need: true says that no drivers are to be installed. It is
    // sent before the setup starts to wait for them.
    pipe.Send(12, Flag(!needsDrivers));
    if (needsDrivers) InstallDrivers(requestEvent, startedEvent);

    const std::u16string primary = WriteLog(u"setup.log"), secondary = WriteLog(u"setup_product.log");
    pipe.Send(14, Wide(primary) + Wide(secondary));
    const DWORD category = NumberOf(kResult, 0);
    // The result must be in the registry before message 13 announces the end, so that whoever
    // reads it then finds it.
    Report(category, 0, true);
    pipe.Send(13, Flag(category == 0));
    // The exit code stays 0 even when the category reports an error, which reaches the service
    // through the registry and message 13.
    return 0;
}

void Setup::InstallDrivers(const std::u16string& requestEvent, const std::u16string& startedEvent) const {
    // Each event is opened with just the right it needs: this one to be set, the other to be
    // waited for.
    const Handle request(OpenEventW(EVENT_MODIFY_STATE, FALSE, requestEvent.c_str()));
    const Handle started(OpenEventW(SYNCHRONIZE, FALSE, startedEvent.c_str()));
    SetEvent(request.get());
    constexpr DWORD kPatienceMs = 600'000;
    // Waits at most 600,000 ms, or ten minutes, and then goes on whether or not the event was set.
    WaitForSingleObject(started.get(), kPatienceMs);
}

std::u16string Setup::WriteLog(std::u16string_view name) const {
    const std::u16string path = (Variable(u"VX_SETUP_LOG_FOLDER") + u"\\").append(name);
    const Handle file(CreateFileW(path.c_str(), GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, {}));
    const std::string line = "Setup of " + image_.version + "\r\n";
    DWORD written;
    WriteFile(file.get(), line.data(), line.size(), &written, nullptr);
    return path;
}

DWORD Setup::ShowNewVersion() const {
    constexpr DWORD kInstallChosen = 0xE001003D, kNotInstalled = 1, kUnknown = 9;
    const std::u16string path = Variable(u"VX_SETUP_TEMP_FOLDER") + u"\\upgrade.cfg";
    const Handle answers(
        CreateFileW(path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, {}));
    // The file must exist and be readable, although its content isn't used. Otherwise the setup
    // reports why it couldn't open it and ends with the code of a crash.
    if (!answers) return Report(kUnknown, GetLastError(), false), kDied;
    const bool installs = ValueOf(kWizard) == "install";
    Notice("The setup shows version " + image_.version + ", and the user " +
               (installs ? "accepts it." : "postpones it."),
           NoticeKind::News);
    // Unless a result is set, the category is 1 even when the user accepts, because nothing has
    // been installed yet. The acceptance shows in the error code.
    Report(NumberOf(kResult, kNotInstalled), installs ? kInstallChosen : 0, false);
    return 0;
}

DWORD Setup::InstallForUser() const {
    const DWORD category = NumberOf(kResult, 0);
    Notice("The setup " + std::string(category == 0 ? "installs" : "fails to install") + " version " +
               image_.version + " for the user.",
           NoticeKind::News);
    // Unlike `Install`, this has no pipe to report through, so it also returns the category as the
    // exit code.
    Report(category, 0, false);
    return category;
}

void Setup::Report(DWORD category, DWORD errorCode, bool silent) const {
    const std::pair<const char16_t*, DWORD> values[] = {
        {u"ErrorCategory", category},
        {u"ErrorCode", errorCode},
        {u"WasSilent", silent},
        {u"WasStartedFromNC", 0},
        {u"WasOemUpdateScenario", Has(u"-tfu_oem_update_scenario")},
        {u"IsErrorRetriable", 0},
    };
    // Writes the values below each key named by a "/r" argument: "/rSoftware\Example" means
    // HKLM\Software\Example. A key that can't be opened is skipped and not created, so whoever
    // starts the setup has to create it first.
    for (const std::u16string& argument : program_.arguments) {
        if (!argument.starts_with(u"/r")) continue;
        HKEY key;
        if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, argument.c_str() + 2, 0, KEY_SET_VALUE, &key) != 0) continue;
        for (const auto& [name, number] : values)
            RegSetValueExW(key, name, 0, REG_DWORD, &number, sizeof(number));
        RegCloseKey(key);
    }
}

}  // namespace

DWORD RunSetup(const Program& program) {
    // The temporary object lives until `Run` returns, within the lifetime of `program`, which it
    // refers to.
    return Setup(program).Run();
}

}  // namespace host::setup
