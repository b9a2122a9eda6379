// Downloads the setup of a new version, and communicates with it while it runs.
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
// Information about the setup and its distributive.
struct SetupInfo {
    tuva::string16_t distrPath;
    tuva::vector_t<SetupItem> primaryItems, secondaryItems;
    std::uint64_t distrSize = 0;  // of the setup program; set by `DownloadVerInfo`
    bool firstFlag = true;
    bool secondFlag = false;
};

// The result of a download, or the setup's answer to a request.
enum DownloadStatus : std::uint32_t {
    kDownloaded = 0,
    kDownloadFailed = 1,
    kDistributiveNotFound = 2,
    kBadSignature = 3,
    kNoDownloadStatus = 0xFFFFFFFF,  // stopped, or ended without a valid answer
};

// Receives the events of a setup on the thread that runs it. Implementations must return quickly.
struct ISetupEventsSink {
    virtual ~ISetupEventsSink() = default;
    virtual void OnSetupDownloaded() = 0;  // only the program; the rest of the distributive follows
    virtual tuva::result_t OnDownloadEvent(std::uint32_t status, std::uint32_t errorCode,
                                           const SetupInfo& info) = 0;
    virtual void OnInstallationStartFailed(tuva::result_t result) = 0;
    virtual void OnInstallationStarted(std::uint32_t processId) = 0;
    virtual void OnInstallationLogs(const tuva::vector_t<tuva::string16_t>& paths) = 0;
    virtual void OnInteractiveSetupStarted(std::uint32_t processId) = 0;
};

struct ISetupProcessWrapper : tuva::IObject {
    static constexpr tuva::InterfaceId kIid{0xBCF2E734};
    // Downloads the setup unless a valid one is present, and requests version information from it.
    virtual tuva::result_t DownloadVerInfo(std::u16string_view url, bool setupPresent, std::uint32_t& status,
                                           std::uint32_t& errorCode, bool isBeta) = 0;
    virtual tuva::result_t DownloadRemainingDistributive(std::uint32_t& status, std::uint32_t& errorCode,
                                                         bool isBeta) = 0;
    virtual void GetSetupInfo(SetupInfo& info) = 0;
    virtual void GetSetupExePath(tuva::string16_t& path) = 0;
    // Both promptly end current downloads, and the communication with a running setup, but not its process.
    // Later downloads and installations fail until the next `Init`. `Stop` also disables `StartInteractive`,
    // and waits for a driver installation that has begun.
    virtual void Stop() = 0;
    virtual void CancelDownloading() = 0;
    // Returns when the setup reports that it has finished, or when the communication fails. `processId` is 0
    // if no process was started.
    virtual tuva::result_t StartInstallation(std::u16string_view arguments, std::uint32_t& processId,
                                             bool isBeta) = 0;
    // Shows the new version in the user's session.
    virtual tuva::result_t StartInteractive(std::u16string_view arguments) = 0;
    // Call this first. The sink must outlive all calls above.
    virtual void Init(ISetupEventsSink* sink) = 0;
};

}  // namespace bl::product_update
