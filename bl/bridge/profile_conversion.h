// Converts profiles for clients and back, so that passwords travel protected.
#pragma once

#include "ostrel/record.h"
#include "tuva/service_locator.h"

namespace bl::bridge {

enum class client_type : std::uint32_t { Ui = 0, Process = 1, TrustedProcess = 2, ShellEx = 3 };

void ConvertProfileToUi(tuva::IServiceLocator& locator, client_type client, std::string_view profile,
                        ost::Serializable& node);
void ConvertProfileFromUi(tuva::IServiceLocator& locator, client_type client, std::string_view profile,
                          ost::Serializable& node);

}  // namespace bl::bridge
