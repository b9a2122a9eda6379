// The feature flags of the machine. The console sets them, not a server.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "host/framework/events.h"
#include "tuva/host/feature_flags.h"
#include "tuva/host/storage.h"

namespace host {

class Host;

// Returned by host.Get<FlagTable>(). Keeps the flags after a restart. Thread-safe.
class FlagTable final : public tuva::Implements<tuva::IHostFeatureFlags> {
public:
    using Flags = std::map<std::string, std::string, std::less<>>;

    explicit FlagTable(Host& host);

    static Flags Read(tuva::IStorage& area);  // `area` is the host's own storage area
    static bool IsOn(std::string_view value) { return value == "1" || value == "true"; }

    // Notifies subscribers of changes. If a change can't be stored, throws and changes nothing.
    void Set(std::string_view name, std::string_view value);
    std::shared_ptr<const Flags> flags() const;  // an immutable snapshot

    tuva::result_t IsEnabled(std::string_view name) override;
    tuva::result_t GetSwitch(std::string_view name, bool& value, bool& present) override;
    tuva::result_t GetStringSwitch(std::string_view name, std::optional<tuva::string8_t>& value) override;
    tuva::result_t GetSnapshot(tuva::InterfacePtr<tuva::IFeatureFlagsSnapshot>& snapshot) override;

private:
    bool Change(std::string_view name, std::string_view value);
    tuva::result_t Store(const Flags& flags);

    const tuva::InterfacePtr<tuva::IStorage> storage_;
    Events<tuva::IHostFeatureFlagsEvents>& events_;
    mutable std::mutex mutex_;
    std::shared_ptr<const Flags> flags_;  // replaced as a whole, never modified
};

}  // namespace host
