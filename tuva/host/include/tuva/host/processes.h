// Running processes, as seen by the host's monitor.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"

namespace tuva::app_ctrl {

struct ProcessInfo {
    string16_t name;
    string16_t commandLine;
    string16_t folder;
};
struct ModuleInfo {
    string16_t vendor;
    string16_t product;
    string16_t version;
    string16_t description;
};
struct IModule : IObject {
    virtual result_t GetPath(string16_t& path) = 0;
    virtual result_t GetModuleInfo(ModuleInfo& info) = 0;
};
struct IApplication : IObject {
    virtual result_t GetId(std::uint32_t& id) = 0;
    virtual result_t GetExecutableModule(InterfacePtr<IModule>& module) = 0;
};
struct IProcess : IObject {
    virtual result_t GetImagePath(string16_t& path) = 0;
    virtual result_t GetApplication(InterfacePtr<IApplication>& application) = 0;
    virtual result_t GetHostApplication(InterfacePtr<IApplication>& application) = 0;  // 1: none
    virtual result_t GetInfo(ProcessInfo& info) = 0;
};
struct IProcessEnumerator : IObject {
    virtual result_t Reset() = 0;
    virtual result_t Next(InterfacePtr<IProcess>& process) = 0;  // 1: no more processes
};
struct IProcessProvider : IObject {
    static constexpr InterfaceId kIid{0x5553FB2B};
    virtual result_t EnumProcesses(InterfacePtr<IProcessEnumerator>& processes) = 0;
    virtual result_t GetProcessByPID(std::uint32_t pid, InterfacePtr<IProcess>& process) = 0;
};

}  // namespace tuva::app_ctrl
