#include "host/process/module.h"

#include <dlfcn.h>

#include <stdexcept>

namespace host {
namespace {

template <class Function>
void Find(void* library, const char* name, Function*& function) {
    function = reinterpret_cast<Function*>(dlsym(library, name));
    if (!function) throw std::runtime_error(std::string("the module doesn't export ") + name);
}

}  // namespace

Module Module::Load(const std::filesystem::path& file) {
    // Keep it loaded, so that sanitizers and traces can name its functions at the end.
    void* const library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error(dlerror());
    Module module;
    Find(library, "tuvaGetObjectFactory", module.getObjectFactory);
    Find(library, "tuvaCanUnloadModule", module.canUnload);
    Find(library, "GetTracer", module.getTracer);
    Find(library, "DllMain", module.main);
    return module;
}

Module Module::LoadBesideProgram() {
    return Load(std::filesystem::canonical("/proc/self/exe").parent_path() / "bl_vesp.so");
}

}  // namespace host
