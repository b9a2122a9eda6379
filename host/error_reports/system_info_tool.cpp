/*
 * Installs a tool that writes a text about the computer to a file. Installing puts an image file
 * in the product folder and registers Run under the same path, so starting that file leads to Run,
 * which checks its arguments and writes what DescribeMachine returns.
 */
#include "system_info_tool.h"

#include "host/process/installation.h"
#include "tuva/text.h"
#include "tuva/windows/file.h"
#include "tuva/windows/filesystem.h"
#include "tuva/windows/process.h"
#include "tuva/windows/system.h"
#include "winapi/machine.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"

namespace host::error_reports {
namespace {

namespace fs = tuva::filesystem;
using tuva::string16_t;

constexpr char16_t kTool[] = u"syx.exe";

string16_t ComputerName() {
    winapi::WCHAR name[256];
    winapi::DWORD size = std::size(name);
    return winapi::GetComputerNameW(name, &size) ? name : u"unknown";
}

string16_t DescribeMachine(bool withProcesses) {
    tuva::system::OsVersion windows;
    fs::DiskSpace disk;
    // Failures here and below don't stop the report; the other lines are still written.
    std::ignore = GetOsVersion(windows);
    std::ignore = fs::GetAvailableSpace(u"C:\\", disk);
    string16_t text = u"Computer: " + ComputerName();
    text += u"\r\nWindows: " + tuva::ToString16(windows.major) + u"." + tuva::ToString16(windows.minor) +
            u"." + tuva::ToString16(windows.build);
    text += u"\r\nProcessors: " + tuva::ToString16(tuva::system::GetNativeSystemInfo().dwNumberOfProcessors);
    // Shifting by 20 bits turns bytes into MiB: 10737418240 bytes become 10240.
    text += u"\r\nFree on C: " + tuva::ToString16(disk.available >> 20) + u" of " +
            tuva::ToString16(disk.total >> 20) + u" MiB\r\n";
    if (withProcesses)
        std::ignore = tuva::windows::EnumerateProcesses([&](const winapi::PROCESSENTRY32W& process) {
            text +=
                u"Process " + tuva::ToString16(process.th32ProcessID) + u": " + process.szExeFile + u"\r\n";
            return true;
        });
    return text;
}

// Expects the arguments SYXLAUNCH /filename="BASE" /eula=1 /l=LEVEL, and writes to BASE.txt.
winapi::DWORD Run(const winapi::Program& program) {
    // Gives the rest of the first argument with this prefix, or an empty text if there is none:
    // for "/l=", the argument "/l=2" gives "2".
    const auto option = [&](std::u16string_view name) {
        for (const std::u16string& argument : program.arguments)
            if (argument.starts_with(name)) return argument.substr(name.size());
        return std::u16string();
    };
    const std::u16string base = option(u"/filename=");
    if (base.empty() || option(u"/eula=") != u"1") return 1;
    tuva::InterfacePtr<tuva::IIO> file;
    // Only level 1 leaves out the processes; a missing level lists them.
    const auto text = tuva::text::Utf16ToUtf8(DescribeMachine(option(u"/l=") != u"1"));
    // CreateNew fails if the file exists, and then the write is skipped, because no file was
    // opened. The exit code is 0 on success and 1 on failure.
    return Failed(fs::File::Open(base + u".txt", fs::kWrite, fs::Disposition::CreateNew, file)) ||
           Failed(WriteAll(*file, text));
}

}  // namespace

void InstallSystemInfoTool() {
    InstallFile(kProductFolder, kTool, winapi::MakeImageFile({}));
    winapi::Machine::Current().processes().AddProgram(PathIn(kProductFolder, kTool), Run);
}

}  // namespace host::error_reports
