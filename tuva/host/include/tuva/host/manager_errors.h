// Exceptions that describe failures of the host's task, settings and service managers.
#pragma once

#include "tuva/exception.h"
#include "tuva/structure.h"

namespace tuva {

// Returns an empty text for codes of the service manager without a description.
string8_t GetHostResultText(result_t result);

// The result code is always 0x8000004B. The description contains the host's code:
//   "Can't set service settings" 'bl.News': failed, Service has no settings (0xa6440007)
class ManagerError : public ResultCodeException {
public:
    string16_t GetDescription() const override { return description_; }

protected:
    ManagerError(std::string_view message, std::string_view identity, result_t result, Location where);
};

struct TaskError : ManagerError {
    TaskError(std::string_view message, std::string_view task, result_t result,
              Location where = Location::current());
};
struct NamedObjectError : ManagerError {
    NamedObjectError(std::string_view message, std::u16string_view name, result_t result,
                     Location where = Location::current());
};
struct SerializableObjectError : ManagerError {
    SerializableObjectError(std::string_view message, SerId type, result_t result,
                            Location where = Location::current());
};

// Stores the settings. Throws SerializableObjectError if the host doesn't know the type, and NamedObjectError
// if storing fails.
void SetServiceSettings(IServiceLocator& locator, std::u16string_view service, SerId type,
                        const void* settings);

template <Serializable T>
void SetServiceSettings(IServiceLocator& locator, std::u16string_view service, const T& settings) {
    SetServiceSettings(locator, service, T::kSerId, &settings);
}

}  // namespace tuva
