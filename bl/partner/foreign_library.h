// Loads libraries from another product's folder. Failures throw the system's error.
#pragma once

#include "tuva/exception.h"
#include "tuva/paths.h"
#include "tuva/windows/library.h"

namespace bl::partner {

// Also searches this folder for the library's dependencies.
inline tuva::windows::Module LoadFrom(std::u16string_view folder, std::u16string_view library) {
    const tuva::string16_t path = tuva::filesystem::JoinPath(folder, library);
    tuva::windows::Module module(
        winapi::LoadLibraryExW(path.c_str(), {}, winapi::LOAD_WITH_ALTERED_SEARCH_PATH));
    if (!module) throw tuva::CheckResultFailedException(tuva::windows::ResultCodeFromLastError());
    return module;
}

template <class Function>
Function* Resolve(const tuva::windows::Module& module, const char* name) {
    Function* function;
    tuva::Check(tuva::windows::GetModuleSymbol(module.get(), name, function));
    return function;
}

}  // namespace bl::partner
