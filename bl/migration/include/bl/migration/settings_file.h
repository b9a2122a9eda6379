// A settings file is a bare registry of the older framework, or an XML document that carries one beside the
// settings of the newer framework and the components' stored data.
#pragma once

#include <span>

#include "tuva/host/storage.h"
#include "tuva/service_locator.h"
#include "tuva/trace.h"

namespace bl::upgrade::tuva_settings_operations {

inline constexpr char OstrelSettingsNodeName[] = "ostrelSettings";
inline constexpr char OstrelSettingsValueName[] = "data";
inline constexpr char TuvaSettingsNodeName[] = "tuvaSettings";
// Each of its children has a value "name" and a node "data".
inline constexpr char PersistentDataNodeName[] = "persistentData";
inline constexpr char16_t TolkPersistentDataNodeName[] = u"TOLK-agent";

// False for a bare registry. Throws for less than four bytes.
bool IsTuvaSettingsBlob(std::span<const std::uint8_t> blob);

// Both take the document apart. A failure leaves what they answer as it was.
tuva::result_t LoadOstrelSettings(tuva::IServiceLocator& locator, std::span<const std::uint8_t> blob,
                                  tuva::vector_t<std::uint8_t>& registry);
// `persistentData` is null when the file has none. `removeTolkData`: without the portal agent's credentials.
tuva::result_t LoadTuvaSettings(tuva::IServiceLocator& locator, std::span<const std::uint8_t> blob,
                                tuva::InterfacePtr<tuva::IStorage>& tuvaSettings,
                                tuva::InterfacePtr<tuva::IStorage>& persistentData, bool removeTolkData);

// Every child of that name loses its "data". Throws for a name that is no UTF-16 text.
tuva::result_t RemovePersistentStorageNode(tuva::ITracer* tracer, tuva::IStorage& persistentData,
                                           std::u16string_view componentName);

}  // namespace bl::upgrade::tuva_settings_operations
