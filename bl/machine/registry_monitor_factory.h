#pragma once

#include "bl/machine/registry_monitor.h"
#include "tuva/service_locator.h"

namespace registry_monitor {

class RegistryMonitorFactory final : public tuva::Implements<IRegistryMonitorFactory> {
public:
    static constexpr tuva::ClassId kClassId{0xADB8AF51};

    explicit RegistryMonitorFactory(tuva::IServiceLocator& locator)
        : tracer_(tuva::MakeComponentTracer(locator, "regmon")) {}

    tuva::result_t CreateRegistryMonitor(tuva::InterfacePtr<IRegistryMonitor>& monitor) override;

private:
    const tuva::InterfacePtr<tuva::ITracer> tracer_;
};

}  // namespace registry_monitor
