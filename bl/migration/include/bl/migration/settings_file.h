// Reads settings files: XML documents with the settings of both frameworks and the components' stored data.
// Recognizes files that are only a registry of the older framework.
#pragma once

#include <span>

#include "tuva/host/storage.h"
#include "tuva/service_locator.h"
#include "tuva/trace.h"

namespace bl::upgrade::tuva_settings_operations {

inline constexpr char OstrelSettingsNodeName[] = "ostrelSettings";
inline constexpr char OstrelSettingsValueName[] = "data";
inline constexpr char TuvaSettingsNodeName[] = "tuvaSettings";
// Each child of this node has a value "name" and a node "data".
inline constexpr char PersistentDataNodeName[] = "persistentData";
inline constexpr char16_t TolkPersistentDataNodeName[] = u"TOLK-agent";

// Returns false for a bare registry. Throws for fewer than four bytes.
bool IsTuvaSettingsBlob(std::span<const std::uint8_t> blob);

// Both read an XML document. Failed calls leave the results unchanged.
tuva::result_t LoadOstrelSettings(tuva::IServiceLocator& locator, std::span<const std::uint8_t> blob,
                                  tuva::vector_t<std::uint8_t>& registry);
// `persistentData` is null if the file has none. `removeTolkData` leaves out the portal agent's credentials.
tuva::result_t LoadTuvaSettings(tuva::IServiceLocator& locator, std::span<const std::uint8_t> blob,
                                tuva::InterfacePtr<tuva::IStorage>& tuvaSettings,
                                tuva::InterfacePtr<tuva::IStorage>& persistentData, bool removeTolkData);

// Removes "data" from all children with this name. Throws if a child's name isn't UTF-16 text.
tuva::result_t RemovePersistentStorageNode(tuva::ITracer* tracer, tuva::IStorage& persistentData,
                                           std::u16string_view componentName);

}  // namespace bl::upgrade::tuva_settings_operations
