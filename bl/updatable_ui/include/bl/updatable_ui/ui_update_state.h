// Stored state of the update of the user interface's files. Only one update exists at a time.
#pragma once

#include "tuva/structure.h"

namespace bl::updatable_ui {

enum class UiUpdateContentState : std::uint32_t {
    Idle = 0,
    Downloading = 1,
    WaitingRestart = 2,          // the files are replaced, but the user interface may still use old ones
    RollbackWaitingRestart = 3,  // the old files are restored, but the user interface may still use new ones
    RollbackWaitingReboot = 4,   // the next system start restores the old files
    Applied = 5,
};

struct UiUpdateState {
    static constexpr const char* kSection = "UpdatableUi";
    static constexpr const char* kValue = "State";

    tuva::string16_t contentId;  // empty: no update
    tuva::DateTime expirationDate;
    std::uint32_t contentState = 0;  // a UiUpdateContentState
    bool wasTfuEnabled = true;       // for updates by earlier versions: turn version updates on again
    tuva::vector_t<tuva::string16_t> skippedContents;  // never applied again, because a crash followed them
    TUVA_RECORD(UiUpdateState, 0x379D95DE, contentId, expirationDate, contentState, wasTfuEnabled,
                skippedContents)
};

}  // namespace bl::updatable_ui
