// Fetches the setup of a new version, and talks with it while it runs.
#pragma once

#include "tuva/object.h"
#include "tuva/string.h"
#include "tuva/vector.h"

namespace bl::product_update {

struct SetupItem {
    tuva::string16_t text1, text2, text3;
    bool flag = false;
    tuva::string16_t text4;
};
// What the setup said of itself and of the distributive that it fetches.
struct SetupInfo {
    tuva::string16_t distrPath;
    tuva::vector_t<SetupItem> primaryItems, secondaryItems;
    std::uint64_t distrSize = 0;  // of the setup program; 0 until it was fetched
    bool firstFlag = true;
    bool secondFlag = false;
};

// How a download ended. The setup's own answers arrive as these too.
enum DownloadStatus : std::uint32_t {
    kDownloaded = 0,
    kDownloadFailed = 1,
    kDistributiveNotFound = 2,
    kBadSignature = 3,
    kNoDownloadStatus = 0xFFFFFFFF,  // it was stopped, or ended before there was an answer
};

// Who hears what becomes of an update. The calls come on the thread that runs the setup: whoever needs more
// than a moment does it elsewhere.
struct ISetupEventsSink {
    virtual ~ISetupEventsSink() = default;
    virtual void OnSetupDownloaded() = 0;  // the program; the rest of the distributive follows
    virtual tuva::result_t OnDownloadEvent(std::uint32_t status, std::uint32_t errorCode,
                                           const SetupInfo& info) = 0;
    virtual void OnInstallationStartFailed(tuva::result_t result) = 0;
    virtual void OnInstallationStarted(std::uint32_t processId) = 0;
    virtual void OnInstallationLogs(const tuva::vector_t<tuva::string16_t>& paths) = 0;
    virtual void OnInteractiveSetupStarted(std::uint32_t processId) = 0;
};

struct ISetupProcessWrapper : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBCF2E734};
    // Fetches the setup, unless it is present and sound, and lets it look at its distributive.
    virtual tuva::result_t DownloadVerInfo(std::u16string_view url, bool setupPresent, std::uint32_t& status,
                                           std::uint32_t& errorCode, bool isBeta) = 0;
    virtual tuva::result_t DownloadRemainingDistributive(std::uint32_t& status, std::uint32_t& errorCode,
                                                         bool isBeta) = 0;
    virtual void GetSetupInfo(SetupInfo& info) = 0;
    virtual void GetSetupExePath(tuva::string16_t& path) = 0;
    // Both end what runs, promptly, and what comes later fails until the next Init. The first one also ends
    // the wait for the drivers.
    virtual void Stop() = 0;
    virtual void CancelDownloading() = 0;
    // Returns when the setup has installed the new version, or could not. Without a process the id is 0.
    virtual tuva::result_t StartInstallation(std::u16string_view arguments, std::uint32_t& processId,
                                             bool isBeta) = 0;
    // Shows the new version to the user, in his session.
    virtual tuva::result_t StartInteractive(std::u16string_view arguments) = 0;
    // Comes first. The sink has to outlive every call above.
    virtual void Init(ISetupEventsSink* sink) = 0;
};

}  // namespace bl::product_update
