#pragma once

#include "tuva/host/processes.h"

namespace host {

class ProcessProvider final : public tuva::Implements<tuva::app_ctrl::IProcessProvider> {
public:
    tuva::result_t EnumProcesses(tuva::InterfacePtr<tuva::app_ctrl::IProcessEnumerator>& processes) override;
    tuva::result_t GetProcessByPID(std::uint32_t pid,
                                   tuva::InterfacePtr<tuva::app_ctrl::IProcess>& process) override;
};

}  // namespace host
