// One installation's settings for tests of upgraders: services by name or class, and profiles of the older
// framework.
#pragma once

#include <map>

#include "ostrel/settings_store.h"
#include "tuva/host/upgrade.h"

namespace vesp {

// Answers settings queries from three public maps, which a test fills before and inspects after an
// upgrade. Services by name and by class are separate entries: what is written by name isn't found
// by class. `result` is what the service getters return for an entry that exists, and what the
// setters return; while it is a failure, the setters write nothing. Profiles can only be read
// through the interface.
struct FakeSettingsStore final : tuva::Implements<ost::IOstrelSettingsStore, tuva::ISettingsStore> {
    using result_t = tuva::result_t;

    result_t GetServiceNames(tuva::vector_t<tuva::string16_t>& names) override {
        // Appends in the map's sorted order, and keeps what the caller's list already holds.
        for (const auto& [name, settings] : services) names.emplace_back(name);
        return tuva::sOk;
    }
    result_t GetServiceSettingsByName(std::u16string_view name, tuva::any_struct_t& settings) override {
        const auto found = services.find(std::u16string(name));
        // The comma copies the settings before it yields `result`. So with a failing `result`, a
        // known service still fills `settings`, while an unknown one gives eNotFound and leaves
        // them alone.
        return found == services.end() ? tuva::eNotFound : (settings = found->second, result);
    }
    result_t SetServiceSettingsByName(std::u16string_view name, tuva::anydescrptr_t settings) override {
        if (Succeeded(result)) services[std::u16string(name)] = tuva::any_struct_t(settings);
        return result;
    }
    result_t GetServiceSettings(tuva::ClassId service, tuva::any_struct_t& settings) override {
        const auto found = classes.find(service);
        return found == classes.end() ? tuva::eNotFound : (settings = found->second, result);
    }
    result_t SetServiceSettings(tuva::ClassId service, tuva::anydescrptr_t settings) override {
        if (Succeeded(result)) classes[service] = tuva::any_struct_t(settings);
        return result;
    }

    result_t GetProfileNames(tuva::vector_t<tuva::string8_t>& names) override {
        for (const auto& [name, settings] : profiles) names.emplace_back(name);
        return tuva::sOk;
    }
    result_t GetProfileSettings(std::string_view name, ost::SerializablePtr& settings) override {
        const auto found = profiles.find(std::string(name));
        // Profiles don't depend on `result`: a known one succeeds even while services fail.
        return found == profiles.end() ? tuva::eNotFound : (settings = found->second, tuva::sOk);
    }

    std::map<std::u16string, tuva::any_struct_t> services;
    std::map<tuva::ClassId, tuva::any_struct_t> classes;
    std::map<std::string, ost::SerializablePtr> profiles;
    result_t result = tuva::sOk;  // of reading and writing a service
};

}  // namespace vesp
