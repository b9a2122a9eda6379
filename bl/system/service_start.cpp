#include "bl/system/service_start.h"

#include "bl/core/product_info.h"
#include "tuva/command_line.h"
#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/handle.h"
#include "tuva/windows/library.h"
#include "winapi/processes.h"
#include "winapi/system.h"

namespace product_platform {
namespace {

using tuva::string16_t;

bool StartProcess(tuva::ITracer* tracer, std::u16string_view program, std::span<const string16_t> arguments) {
    string16_t path;
    tuva::Check(tuva::windows::GetExecutableDirectory(path));
    tuva::filesystem::PathAppend(path, program);
    std::vector<std::u16string_view> all{u"-bl"};
    all.insert(all.end(), arguments.begin(), arguments.end());
    string16_t commandLine = tuva::BuildCommandLine(path, all);

    TUVA_TRACE(tracer, 600) << "Start process " << commandLine;
    winapi::STARTUPINFOW startup{.cb = sizeof(startup)};
    winapi::PROCESS_INFORMATION started{};
    if (!winapi::CreateProcessW(nullptr, commandLine.data(), nullptr, nullptr, winapi::FALSE,
                                winapi::CREATE_NO_WINDOW, nullptr, nullptr, &startup, &started)) {
        TUVA_TRACE(tracer, 300) << "Can't start process: " << commandLine
                                << " , code: " << winapi::GetLastError();
        return false;
    }
    const tuva::windows::Handle process(started.hProcess), thread(started.hThread);
    return true;
}

}  // namespace

bool StartService(tuva::ITracer* tracer, std::u16string_view name, std::span<const string16_t> arguments,
                  const tuva::windows::WaitableHandle* stop) {
    const product_info::ProductInfo& product = product_info::GetProductInfo();
    if (name == product.serviceBaseName && winapi::GetSystemMetrics(winapi::SM_CLEANBOOT) != 0)
        return StartProcess(tracer, product.serviceExecutable, arguments);
    return tuva::windows::StartService(tracer, name, arguments, stop);
}

}  // namespace product_platform
