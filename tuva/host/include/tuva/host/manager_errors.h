// Failures of the host's managers of tasks, settings and services, as exceptions that say what failed.
#pragma once

#include "tuva/exception.h"
#include "tuva/structure.h"

namespace tuva {

// Empty for a code of the service manager that has no text.
string8_t GetHostResultText(result_t result);

// Its own code is 0x8000004B; the host's stands in the description:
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

// Has the service manager store them. Throws the last two errors; one for a type that the host doesn't know
// and could never read again.
void SetServiceSettings(IServiceLocator& locator, std::u16string_view service, SerId type,
                        const void* settings);

template <Serializable T>
void SetServiceSettings(IServiceLocator& locator, std::u16string_view service, const T& settings) {
    SetServiceSettings(locator, service, T::kSerId, &settings);
}

}  // namespace tuva
