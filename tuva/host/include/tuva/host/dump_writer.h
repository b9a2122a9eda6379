// Functions of the library that writes dumps, if the service process has loaded it.
#pragma once

#include "tuva/result.h"
#include "winapi/modules.h"

namespace dump_writer {

struct ThreadStack {
    void* frames[160 / sizeof(void*) - 1];
    std::uint32_t framesCaptured;
};
static_assert(sizeof(ThreadStack) == 160);

using GetThreadStack = bool(std::uint32_t threadId, ThreadStack* stack);
using WriteLiveKernelDump = void(std::uint32_t code, std::uintptr_t, std::uintptr_t, std::uintptr_t);
using MarkSubsequentThreadDumpsAsManual = void(std::uint32_t manual);  // affects the calling thread
using WriteFullDump = void();
using PulseDumpWriteEventViaKldw = void();
using GenerateStatisticsForDump = tuva::result_t(const char16_t* dump);  // writes "<dump>.stat"
using HasAnyModuleInDumpFaultStack = bool(const char16_t* dump, const char* const* modules,
                                          std::uint32_t count);

template <class Function>
Function* Find(const char* name) {
    return winapi::GetExport<Function>(u"dumpwriter.dll", name);
}

}  // namespace dump_writer
