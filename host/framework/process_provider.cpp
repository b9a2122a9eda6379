#include "host/framework/process_provider.h"

#include <zlib.h>

#include "tuva/letter_case.h"
#include "tuva/windows/process.h"
#include "tuva/windows/version_info.h"
#include "winapi/machine.h"
#include "winapi/machine/processes.h"

namespace host {
namespace {

using namespace tuva::app_ctrl;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using tuva::string16_t;

// A snapshot of a process, which is also its own application and module.
class Process final : public tuva::Implements<IProcess, IApplication, IModule> {
public:
    explicit Process(winapi::Program program) : program_(std::move(program)) {}

    result_t GetImagePath(string16_t& path) override { return GetPath(path); }
    result_t GetApplication(InterfacePtr<IApplication>& application) override {
        application = InterfacePtr<IApplication>(this);
        return sOk;
    }
    result_t GetHostApplication(InterfacePtr<IApplication>& application) override {
        application.reset();
        return tuva::sFalse;
    }
    result_t GetInfo(ProcessInfo& info) override {
        const std::u16string_view path = program_.path;
        info = {string16_t(path.substr(path.find_last_of(u'\\') + 1)), string16_t(program_.commandLine),
                string16_t(program_.folder)};
        return sOk;
    }

    // Returns the program's ID, which never changes.
    result_t GetId(std::uint32_t& id) override {
        string16_t path(program_.path);
        tuva::text::ToLowerInPlace(path);
        id = crc32_z(0, reinterpret_cast<const Bytef*>(path.data()), path.size() * sizeof(char16_t));
        return sOk;
    }
    result_t GetExecutableModule(InterfacePtr<IModule>& module) override {
        module = InterfacePtr<IModule>(this);
        return sOk;
    }

    result_t GetPath(string16_t& path) override {
        path = program_.path;
        return sOk;
    }
    result_t GetModuleInfo(ModuleInfo& info) override {
        const auto text = [this](std::u16string_view name) {
            return tuva::GetVersionResourceText(program_.path, name);
        };
        info = {text(u"CompanyName"), text(u"ProductName"), text(u"ProductVersion"),
                text(u"FileDescription")};
        return sOk;
    }

private:
    const winapi::Program program_;
};

InterfacePtr<IProcess> FindProcess(std::uint32_t id) {
    auto program = winapi::Machine::Current().processes().Find(id);
    if (!program) return nullptr;
    return tuva::Make<Process>(std::move(*program));
}

// Enumerates a snapshot of the processes.
class Enumerator final : public tuva::Implements<IProcessEnumerator> {
public:
    explicit Enumerator(std::vector<InterfacePtr<IProcess>> processes) : processes_(std::move(processes)) {}

    result_t Reset() override {
        next_ = 0;
        return sOk;
    }
    result_t Next(InterfacePtr<IProcess>& process) override {
        process = next_ < processes_.size() ? processes_[next_++] : nullptr;
        return process ? sOk : tuva::sFalse;
    }

private:
    const std::vector<InterfacePtr<IProcess>> processes_;
    std::size_t next_ = 0;
};

}  // namespace

result_t ProcessProvider::EnumProcesses(InterfacePtr<IProcessEnumerator>& processes) {
    processes.reset();
    std::vector<InterfacePtr<IProcess>> running;
    const result_t result = tuva::windows::EnumerateProcesses([&](const winapi::PROCESSENTRY32W& entry) {
        if (auto process = FindProcess(entry.th32ProcessID)) running.push_back(std::move(process));
        return true;
    });
    if (result != tuva::eNotFound) return result;  // eNotFound means that the list is complete
    processes = tuva::Make<Enumerator>(std::move(running));
    return sOk;
}

result_t ProcessProvider::GetProcessByPID(std::uint32_t pid, InterfacePtr<IProcess>& process) {
    process = FindProcess(pid);
    return process ? sOk : tuva::eNotFound;
}

}  // namespace host
