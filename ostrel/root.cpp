#include "ostrel/root.h"

#include <atomic>

namespace ost {
namespace {

std::atomic<Root*> moduleRoot = nullptr;

}  // namespace

Root* GetRoot() {
    return moduleRoot;
}

void SetRoot(Root* root) {
    moduleRoot = root;
}

std::uint32_t PluginEntry(Root* root, std::uint32_t reason, error_t& error,
                          std::span<const ClassRegistration> classes) {
    if (reason == kLoadPlugin) {
        SetRoot(root);
        error = sOk;
        // If the host rejects a class, only that class is missing; the plug-in stays loaded.
        for (const ClassRegistration& registration : classes) std::ignore = root->RegisterClass(registration);
    } else if (reason == kUnloadPlugin) {
        SetRoot(nullptr);
    }
    return 1;
}

}  // namespace ost

namespace ost_tuva {

tuva::IServiceLocator* GetSL() {
    ost::Root* const root = ost::GetRoot();
    return root ? root->GetServiceLocator() : nullptr;
}

}  // namespace ost_tuva
