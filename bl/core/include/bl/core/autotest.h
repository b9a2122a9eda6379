// An installation made for automated tests doesn't depend on what others answer.
#pragma once

#include "tuva/windows/environment.h"

namespace vesp {

inline bool ShouldSkipRemoteConnectionCheck(tuva::IEnvironment* environment) {
    return !tuva::GetEnvironmentString(environment, u"SkipRemoteConnectionCheckMask").empty() ||
           !tuva::GetEnvironmentString(environment, u"AutotestFacadeAssembly").empty();
}

}  // namespace vesp
