// Loaded libraries, their paths, and their exports.
#pragma once

#include <utility>

#include "tuva/string.h"
#include "winapi/modules.h"

namespace tuva::windows {

class Module {
public:
    Module() = default;
    explicit Module(winapi::HMODULE module) : module_(module) {}
    Module(Module&& other) noexcept : module_(std::exchange(other.module_, {})) {}
    Module& operator=(Module&& other) noexcept {
        std::swap(module_, other.module_);
        return *this;
    }
    ~Module() {
        if (*this) winapi::FreeLibrary(module_);
    }

    explicit operator bool() const { return module_ != winapi::HMODULE{}; }
    winapi::HMODULE get() const { return module_; }
    // The library stays loaded.
    winapi::HMODULE Detach() { return std::exchange(module_, {}); }

private:
    winapi::HMODULE module_{};
};

result_t LoadModule(std::u16string_view path, Module& module);

// These functions neither load the library nor add a reference.
result_t GetModuleHandle(std::u16string_view name, winapi::HMODULE& module);
result_t GetModuleHandleFromAddress(const void* address, winapi::HMODULE& module);  // null for a null address

result_t GetModuleFileName(winapi::HMODULE module, string16_t& path);

// Gets the path of the library that contains this code.
result_t GetOwnFileName(string16_t& path);
// Gets the extra folder that is searched for libraries. Empty if none is set.
result_t GetDllDirectory(string16_t& path);
result_t GetExecutableDirectory(string16_t& folder);

template <class Function>
result_t GetModuleSymbol(winapi::HMODULE module, const char* name, Function*& symbol) {
    symbol = reinterpret_cast<Function*>(winapi::GetProcAddress(module, name));
    return symbol ? sOk : ResultCodeFromLastError();
}

}  // namespace tuva::windows
