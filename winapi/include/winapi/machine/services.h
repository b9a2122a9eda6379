#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "winapi/machine/clock.h"
#include "winapi/services.h"

namespace winapi {

struct ServiceSetup {
    std::u16string name;
    DWORD state = SERVICE_STOPPED;
    DWORD startType = SERVICE_DEMAND_START;
    DWORD launchProtected = 0;
    std::optional<Ticks100ns> startsAfter = Ticks100ns{};  // `std::nullopt`: starting times out
    std::function<void()> onStart = {};  // runs the service's program when StartServiceW succeeds
};

struct ServiceStore;
class Store;

class Services {
public:
    explicit Services(Store& stored);

    void Add(const ServiceSetup& service);  // or replaces the service with that name
    void Remove(std::u16string_view name);
    DWORD StateOf(std::u16string_view name) const;
    // The start type is kept between runs, and overrides that of `Add`. Throws std::system_error on disk
    // errors.
    void SetStartType(std::u16string_view name, DWORD startType);
    DWORD StartTypeOf(std::u16string_view name) const;
    // Returns the arguments of the last start.
    std::vector<std::u16string> ArgumentsOf(std::u16string_view name) const;

    void AddNetworkComponent(std::u16string_view id);

    ServiceStore& store() { return *store_; }

private:
    Store& stored_;
    std::shared_ptr<ServiceStore> store_;
};

}  // namespace winapi
