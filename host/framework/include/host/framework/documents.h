#pragma once

#include "tuva/host/storage.h"

namespace host {

class JsonStorageFactory final : public tuva::Implements<tuva::IJsonStorageFactory2> {
public:
    tuva::result_t OpenJsonStorage(tuva::IIO* io, bool readOnly,
                                   tuva::InterfacePtr<tuva::IStorage>& storage) override;
    tuva::result_t CreateJsonStorage(tuva::IIO* io, bool pretty,
                                     tuva::InterfacePtr<tuva::IStorage>& storage) override;
};

class XmlStorageFactory final : public tuva::Implements<tuva::IXmlStorageFactory> {
public:
    tuva::result_t CreateXmlStorageFromIO(tuva::IIO* io, bool readOnly,
                                          tuva::InterfacePtr<tuva::IStorage>& storage) override;
    tuva::result_t CreateXmlStorageFromFile(std::u16string_view path, bool readOnly,
                                            tuva::InterfacePtr<tuva::IStorage>& storage) override;
    tuva::result_t CreateXmlStorageFromString(tuva::string16_t& text, bool readOnly,
                                              tuva::InterfacePtr<tuva::IStorage>& storage) override;
};

// Reads an XML file with the root "Settings", packed or not, on each call. If the file is missing, the root
// is empty.
class UpdatableSettingsSource final : public tuva::Implements<tuva::IUpdatableSettingsSource> {
public:
    explicit UpdatableSettingsSource(tuva::string16_t path) : path_(std::move(path)) {}

    tuva::result_t GetSettings(tuva::InterfacePtr<tuva::IStorage>& settings) override;

private:
    const tuva::string16_t path_;
};

}  // namespace host
