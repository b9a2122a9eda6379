// A fake of the host's flags.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "tuva/host/feature_flags.h"

namespace vesp {

// A flag is on if its value is "on".
struct FakeHostFlags final : tuva::Implements<tuva::IHostFeatureFlags> {
    using Table = std::map<std::string, std::string, std::less<>>;

    struct Snapshot final : tuva::Implements<tuva::IFeatureFlagsSnapshot> {
        explicit Snapshot(Table flags) : table(std::move(flags)) {}
        tuva::result_t IsEnabled(std::string_view name) override {
            return GetValue(name) == "on" ? tuva::sOk : tuva::sFalse;
        }
        std::optional<std::string_view> GetValue(std::string_view name) override {
            const auto found = table.find(name);
            if (found == table.end()) return std::nullopt;
            return found->second;
        }
        const Table table;
    };

    tuva::result_t GetSnapshot(tuva::InterfacePtr<tuva::IFeatureFlagsSnapshot>& snapshot) override {
        std::unique_lock lock(mutex_);  // logics may call it at the same time
        ++fetches;
        snapshot = tuva::Make<Snapshot>(table);
        const auto slow = std::exchange(meanwhile, {});
        lock.unlock();
        if (slow) slow();
        return result;
    }
    tuva::result_t IsEnabled(std::string_view) override { return tuva::eUnexpected; }
    tuva::result_t GetSwitch(std::string_view, bool&, bool&) override { return tuva::eUnexpected; }
    tuva::result_t GetStringSwitch(std::string_view name, std::optional<tuva::string8_t>& value) override {
        const auto found = table.find(name);
        value = found == table.end() ? std::nullopt : std::optional(tuva::string8_t(found->second));
        return result;
    }

    Table table;
    tuva::result_t result = tuva::sOk;
    std::function<void()> meanwhile;  // called before the next snapshot is returned
    int fetches = 0;

private:
    std::mutex mutex_;
};

}  // namespace vesp
