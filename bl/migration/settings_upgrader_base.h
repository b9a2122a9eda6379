// One run that applies a settings file to this installation. Derived classes add the version rules.
#pragma once

#include "upgrade_steps.h"

namespace bl::upgrade {

class SettingsUpgraderBase {
public:
    SettingsUpgraderBase(tuva::IServiceLocator& locator, ost::ITaskManager& tasks);
    virtual ~SettingsUpgraderBase() = default;

    // On failure, removes the profiles that the run has cloned. Its other changes remain.
    tuva::result_t Upgrade(std::u16string_view filename, ImportMode importMode, std::uint32_t importFlags);

protected:
    using Tree = std::shared_ptr<UpgradeContext>;

    struct Request {
        std::u16string_view filename;
        ImportMode mode;
        std::uint32_t flags;
    };
    struct OldSettings {
        Tree tree;
        tuva::InterfacePtr<tuva::IStorage> tuvaSettings;
        tuva::InterfacePtr<tuva::IStorage> persistentData;  // may be null
        tuva::string16_t productType;
        std::uint32_t versionCode = 0;
    };

    // Both throw UpgradeException on failure. `productConfig` may be null.
    virtual void UpgradeVersionDependent(const Tree& old, const Tree& current) = 0;
    virtual void UpgradeVersionIndependent(ost::cProfileEx& product, IProductConfig* productConfig,
                                           const Request& request, const OldSettings& old) = 0;
    virtual void OnUpgradeFinished() {}
    virtual bool IsProductTypeCompatible(std::u16string_view oldProductType) const;

    tuva::ITracer* tracer() const { return tracer_.get(); }

    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    ost::ITaskManager& tasks_;

private:
    tuva::result_t Load(std::span<const std::uint8_t> settingsBlob, const Request& request, OldSettings& old);
    ost::cProfileEx UpgradeProfiles(const Request& request, const OldSettings& old);
    void Apply(const Request& request, const OldSettings& old, ost::cProfileEx& product);
    tuva::InterfacePtr<IProductConfig> OstrelSettingsExporter(const OldSettings& old);
    void PersistentDataExporter(tuva::IStorage* persistentData);
    void Dump(const ost::cProfileEx& product, std::string_view title) const;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace bl::upgrade
