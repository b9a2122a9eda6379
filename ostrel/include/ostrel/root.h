// Root of the older framework's objects, which the host passes to its modules.
#pragma once

#include <cstdarg>
#include <span>
#include <string_view>

#include "ostrel/object.h"

namespace tuva {
struct IServiceLocator;
}

namespace ost {

// The functions of the component "cpnOSTREL_REMOTE_API".
struct RemoteApi {
    error_t (*GetProcessId)(Object& client, std::uint32_t& processId);
};

class Root : public Object {
public:
    virtual error_t RegisterClass(const ClassRegistration& registration) = 0;
    // The caller must set the properties and complete the creation.
    virtual error_t CreateObject(ObjectClass objectClass, ObjectPtr& object) = 0;
    virtual bool IsValid(const Object* object) = 0;
    // The task manager stops sending messages of this class.
    virtual void DropMessageClass(MessageClass messageClass) = 0;

    virtual error_t LoadComponent(std::string_view name, const RemoteApi*& functions) = 0;
    virtual tuva::IServiceLocator* GetServiceLocator() = 0;  // adds no reference
    // Replaces every known %Name%, and cuts the text at a NUL. Returns 0x80064001 for more than 65535 UTF-16
    // units.
    virtual error_t ExpandPath(std::u16string& text) = 0;
    virtual error_t WriteTrace(Object* object, std::uint32_t level, std::string_view text) = 0;

protected:
    ~Root() = default;
};

// This module's pointer to the root, or null.
Root* GetRoot();
void SetRoot(Root* root);

// Called by the host through the library's main function: 100 loads the plug-in, and 101 unloads it.
inline constexpr std::uint32_t kLoadPlugin = 100;
inline constexpr std::uint32_t kUnloadPlugin = 101;
std::uint32_t PluginEntry(Root* root, std::uint32_t reason, error_t& error,
                          std::span<const ClassRegistration> classes);

}  // namespace ost

namespace ost_tuva {
// Returns null without a root.
tuva::IServiceLocator* GetSL();
}  // namespace ost_tuva
