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
    std::optional<Ticks100ns> startsAfter = Ticks100ns{};  // none: it never answers a start
    std::function<void()> onStart = {};  // its program; called by StartServiceW when that has succeeded
};

struct ServiceStore;
class Store;

class Services {
public:
    explicit Services(Store& stored);

    void Add(const ServiceSetup& service);  // or changes the one of that name
    void Remove(std::u16string_view name);
    DWORD StateOf(std::u16string_view name) const;
    // The machine keeps it, and it goes before that of any Add. Throws when the disk refuses.
    void SetStartType(std::u16string_view name, DWORD startType);
    DWORD StartTypeOf(std::u16string_view name) const;
    // Of the last start.
    std::vector<std::u16string> ArgumentsOf(std::u16string_view name) const;

    void AddNetworkComponent(std::u16string_view id);

    ServiceStore& store() { return *store_; }

private:
    Store& stored_;
    std::shared_ptr<ServiceStore> store_;
};

}  // namespace winapi
