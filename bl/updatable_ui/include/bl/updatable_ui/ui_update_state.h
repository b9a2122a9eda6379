// How far the one update of the user interface's files has come. It is stored.
#pragma once

#include "tuva/structure.h"

namespace bl::updatable_ui {

enum class UiUpdateContentState : std::uint32_t {
    Idle = 0,
    Downloading = 1,
    WaitingRestart = 2,          // the files are replaced, the user interface runs on the old ones
    RollbackWaitingRestart = 3,  // the old files are back, the user interface runs on the new ones
    RollbackWaitingReboot = 4,   // the old files come back with the next start of the system
    Applied = 5,
};

struct UiUpdateState {
    static constexpr const char* kSection = "UpdatableUi";
    static constexpr const char* kValue = "State";

    tuva::string16_t contentId;  // empty: no update
    tuva::DateTime expirationDate;
    std::uint32_t contentState = 0;  // a UiUpdateContentState
    bool wasTfuEnabled = true;  // an earlier version has switched new versions off, and the next one on again
    tuva::vector_t<tuva::string16_t> skippedContents;  // a crash followed them; never taken again
    TUVA_RECORD(UiUpdateState, 0x379D95DE, contentId, expirationDate, contentState, wasTfuEnabled,
                skippedContents)
};

}  // namespace bl::updatable_ui
