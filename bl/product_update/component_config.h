// Loads a configuration that the updater delivers as a packed file of the component "HUXCFG".
#pragma once

#include <mutex>
#include <optional>

#include "bl/updater/updater_events.h"
#include "tuva/exception.h"
#include "tuva/io.h"
#include "tuva/service_locator.h"

namespace bl::product_update {

namespace detail {

// This product reads the files from its data folder, other products from the updater's storage.
bool IsInDataFolder(tuva::IServiceLocator& locator);
// Returns null if the file can't be opened.
tuva::InterfacePtr<tuva::IIO> OpenDataFile(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                           std::u16string_view name);
tuva::InterfacePtr<tuva::IIO> OpenStoredFile(tuva::IServiceLocator& locator, std::u16string_view name);
bool IsOurComponent(const updater::ComponentUpdate& update);

}  // namespace detail

// Thread-safe. After the first `Get`, new files in the updater's storage are read when delivered, and take
// effect when the updater run ends.
template <class Config>
class ComponentConfig {
public:
    // Throws if the file is damaged.
    using Parse = Config (*)(tuva::IServiceLocator& locator, tuva::IIO& file);

    // The names must be literals. `plainName` is used in traces.
    ComponentConfig(tuva::IServiceLocator& locator, tuva::ITracer* tracer, std::u16string_view fileName,
                    std::string_view plainName, Parse parse)
        : locator_(locator), tracer_(tracer), fileName_(fileName), plainName_(plainName), parse_(parse) {}

    // Returns `std::nullopt` if the file is missing or damaged.
    std::optional<Config> Get() {
        if (detail::IsInDataFolder(locator_))
            return Load([&] { return detail::OpenDataFile(locator_, tracer_, fileName_); });
        const std::scoped_lock lock(mutex_);
        if (!std::exchange(used_, true)) current_ = LoadStored();
        return current_;
    }

    void OnComponentsUpdating(const updater::ComponentUpdate& update) {
        const std::scoped_lock lock(mutex_);
        if (!used_ || !detail::IsOurComponent(update)) return;
        TUVA_TRACE(tracer_, 700) << "ComponentUpdaterFileSystemStorage: Update event for "
                                 << update.componentName;
        if (auto config = LoadStored()) pending_ = std::move(config);
    }
    void OnUpdateFinished() {
        const std::scoped_lock lock(mutex_);
        if (!pending_) return;
        TUVA_TRACE(tracer_, 700) << "Apply component data. isDataFromUpdater: " << true;
        current_ = std::exchange(pending_, std::nullopt);
    }

private:
    std::optional<Config> LoadStored() {
        return Load([&] { return detail::OpenStoredFile(locator_, fileName_); });
    }
    template <class Open>
    std::optional<Config> Load(Open open) {
        std::optional<Config> config;
        const tuva::result_t result = tuva::Guarded(tracer_, [&] {
            if (const auto file = open()) config = parse_(locator_, *file);
        });
        if (Failed(result)) TUVA_TRACE(tracer_, 300) << "Failed to load TFU config (" << plainName_ << ")";
        return config;
    }

    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
    const std::u16string_view fileName_;
    const std::string_view plainName_;
    const Parse parse_;

    std::mutex mutex_;  // guards the rest; other callers wait while a stored file is read
    bool used_ = false;
    std::optional<Config> current_, pending_;
};

}  // namespace bl::product_update
