// Detects installations for automated tests, which must not depend on answers from remote servers.
#pragma once

#include "tuva/windows/environment.h"

namespace vesp {

inline bool ShouldSkipRemoteConnectionCheck(tuva::IEnvironment* environment) {
    return !tuva::GetEnvironmentString(environment, u"SkipRemoteConnectionCheckMask").empty() ||
           !tuva::GetEnvironmentString(environment, u"AutotestFacadeAssembly").empty();
}

}  // namespace vesp
