/*
 * Declares the queries for facts about the running system, such as its sessions, edition, bitness
 * and changes since the last start. Answers come back through reference parameters while the
 * return value reports the outcome, so check it before using them.
 */
#pragma once

#include "tuva/datetime.h"
#include "tuva/object.h"
#include "tuva/vector.h"

namespace tuva {

struct ActiveSessionInfo {
    std::uint32_t sessionId = 0;
    bool active = false;
    DateTime logonTime;
};

struct ISystemInfoProvider : IObject {
    static constexpr InterfaceId kIid{0xC32CAB85};
    virtual result_t GetDiagnosticMode(std::uint32_t& mode) = 0;
    virtual result_t GetActiveSessions(vector_t<ActiveSessionInfo>& sessions) = 0;
    virtual result_t IsOsVerChanged(bool& changed) = 0;  // since the last start
    virtual result_t GetOsBitness(std::uint32_t& bitness, bool& is64) = 0;
    virtual result_t IsOsBuildChanged(bool& changed) = 0;
    virtual result_t GetOsEdition(std::uint32_t& edition, std::uint32_t& editionEx) = 0;
    virtual result_t GetAdditionalSystemId(string16_t& id) = 0;
};

}  // namespace tuva
