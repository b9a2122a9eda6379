// The service process that loads the product's module.
#include <dlfcn.h>

#include <filesystem>
#include <iostream>

#include "tuva/module.h"
#include "winapi/machine.h"

namespace {

template <class Function>
Function* Find(void* library, const char* name) {
    auto* const function = reinterpret_cast<Function*>(dlsym(library, name));
    if (!function) throw std::runtime_error(std::string("the module does not export ") + name);
    return function;
}

void ShowStatus(void* library) {
    using namespace tuva;
    const auto* tracer = Find<module::GetTracer>(library, "GetTracer")();
    const auto held = Find<module::CanUnloadModule>(library, "tuvaCanUnloadModule")();
    InterfacePtr<IObjectFactory> factory;
    constexpr ClassId kProductService{0x39B33E28};
    const result_t result = Find<module::GetObjectFactory>(library, "tuvaGetObjectFactory")(
        nullptr, kProductService, factory.Put());
    std::cout << "Module loaded. Tracer: " << (tracer ? "installed" : "none")
              << ". Can be unloaded: " << (held == sOk ? "yes" : "no")
              << ". Product service: " << GetResultCodeText(result) << ".\n";
}

}  // namespace

int main(int count, char** arguments) {
    try {
        const winapi::Machine machine({.clock = winapi::ClockMode::Running});
        const auto folder = std::filesystem::canonical("/proc/self/exe").parent_path();
        void* const library = dlopen((folder / "bl_vesp.so").c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!library) throw std::runtime_error(dlerror());
        if (count == 1) ShowStatus(library);
        for (int i = 1; i < count; ++i) {
            const std::string_view command = arguments[i];
            if (command != "status")
                throw std::runtime_error("there is no command '" + std::string(command) + "'");
            ShowStatus(library);
        }
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "vesp_host: " << error.what() << "\n";
        return 1;
    }
}
