// Upgrade steps that all products share. The caller decides which of them the old version needs. Most do
// nothing if their settings are missing. Serious failures throw.
#pragma once

#include "apply_product_config.h"
#include "bl/migration/profile_tree.h"
#include "bl/migration/upgrade_exception.h"

namespace bl::upgrade {

inline void ThrowIfFailed(ost::error_t error, std::source_location where = std::source_location::current()) {
    if (Failed(error)) throw UpgradeException(error, where);
}

// Returns an empty text if the old settings don't contain it.
tuva::string16_t GetOldProductType(tuva::ITracer* tracer, UpgradeContext& old);

using ProfileCloneList = std::vector<ost::String>;

// If the old settings contain clones of a cloneable profile of this product, clones it under the same names.
// Adds them to `created`, even if a later clone fails.
void PrepareProfileClones(tuva::ITracer* tracer, ost::ITaskManager& tasks, UpgradeContext& old,
                          ProfileCloneList& created);
void RollbackProfileClones(tuva::ITracer* tracer, ost::ITaskManager& tasks, const ProfileCloneList& created);

void SwitchOffAntiBannerAutostart(tuva::ITracer* tracer, tuva::IStorage& settings);

struct ImportScope {
    EntitiesToSkip entitiesToSkip;
    std::set<ost::String> upgradedOstrelProfiles;
};
ImportScope BuildEntitiesToSkip(tuva::ITracer* tracer, UpgradeContext& old, std::uint32_t versionCode,
                                std::uint32_t importFlags, std::u16string_view oldProductType);

void TransferTrustedUrls(tuva::ITracer* tracer, ost::cProfileEx& product, IProductConfig& productConfig);
void FixExclusionPaths(tuva::ITracer* tracer, IProductConfig& productConfig);

void ApplyImportedConfiguration(tuva::IServiceLocator& locator, ost::ITaskManager& tasks,
                                IProductConfig& productConfig, ImportMode mode, const ImportScope& scope);
void SetUpdaterRunAs(tuva::ITracer* tracer, ost::ITaskManager& tasks, ost::cProfileEx& product);

}  // namespace bl::upgrade
