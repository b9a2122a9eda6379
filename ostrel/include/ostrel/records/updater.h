// Settings of the updater's tasks.
#pragma once

#include "ostrel/records/config.h"

namespace ost {

struct UpdaterSettings : Record<UpdaterSettings, HashName("UpdaterSettings"), 60> {
    tuva::string16_t filters;
    bool useLowIoMode = false;
    bool liteConsistencyCheck = true;
    bool updateBases = true;
    bool updatePatches = true;
    bool verifyLocalFiles = true;
    tuva::vector_t<tuva::string16_t> mandatoryCategories;
    bool useHardLinks = false;
    OST_RECORD(UpdaterSettings, filters, useLowIoMode, liteConsistencyCheck, updateBases, updatePatches,
               verifyLocalFiles, mandatoryCategories, useHardLinks)
};

enum class UpdateProtocol : std::uint32_t {
    Folder = 1,
    Plain = 2,
    Maker = 3,  // servers chosen by the product
    Secured = 7,
};

struct UpdateSourceRecord : Record<UpdateSourceRecord, HashName("UpdateSourceRecord"), 76> {
    UpdateProtocol protocol{};
    tuva::string16_t address;
    tuva::string16_t folder;
    bool reserved = false;
    bool inUse = false;
    OST_RECORD(UpdateSourceRecord, protocol, address, folder, reserved, inUse)
};

struct UpdaterTaskSettings : Record<UpdaterTaskSettings, 0x2F6AAC48, 128, TaskSettings> {
    void Reset() override {}  // keeps the settings

    tuva::vector_t<UpdateSourceRecord> sources;
    bool lowIoMode2 = false;
    UpdaterSettings settings;
    OST_RECORD(UpdaterTaskSettings, sources, lowIoMode2, settings)
};

struct UpdaterTaskSettings2 : Record<UpdaterTaskSettings2, 0x156D7F46, 0, TaskSettings> {
    UpdaterSettings settings;
    OST_RECORD(UpdaterTaskSettings2, settings)
};

}  // namespace ost
