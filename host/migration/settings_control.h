#pragma once

#include "host/process/host.h"
#include "tuva/host/settings_control.h"

namespace host::migration {

class SettingsControl final : public tuva::Implements<tuva::ISettingsControl> {
public:
    explicit SettingsControl(Host& host) : host_(host) {}

    tuva::result_t Import(std::u16string_view path) override { return Import(path, 0); }
    tuva::result_t Import(std::u16string_view path, std::uint32_t importFlags) override;
    tuva::result_t Export(std::u16string_view path) override;
    // Ignores the flags: the only one selects the localization, which has no settings here.
    tuva::result_t Export(std::u16string_view path, std::uint32_t) override { return Export(path); }

private:
    tuva::string8_t MakeExport();

    Host& host_;
};

}  // namespace host::migration
