#include "bl/product_update/task.h"

#include "result_location.h"
#include "win32_specific.h"

namespace bl::product_update {

using namespace tuva;
using trace::WriteHex32;

ProductUpdateTask::ProductUpdateTask(std::shared_ptr<ISetupEventsSink> sink, IServiceLocator& locator,
                                     InterfacePtr<ITracer> tracer)
    : sink_(std::move(sink)), locator_(&locator), tracer_(std::move(tracer)), queue_(locator) {}

ProductUpdateTask::~ProductUpdateTask() {
    std::ignore = Guarded(tracer_.get(), [&] {
        Stop();
        queue_.Close();
    });
}

void ProductUpdateTask::EnsureSetupProcessWrapper() {
    if (stopped_ || Wrapper()) return;
    auto wrapper = Get<ISetupProcessWrapper>(*locator_);
    wrapper->Init(sink_.get());
    const std::scoped_lock lock(mutex_);
    if (!stopped_ && !wrapper_) std::swap(wrapper, wrapper_);
}

InterfacePtr<ISetupProcessWrapper> ProductUpdateTask::Wrapper() const {
    const std::scoped_lock lock(mutex_);
    return wrapper_;
}

InterfacePtr<ISetupProcessWrapper> ProductUpdateTask::TakeWrapper() {
    const std::scoped_lock lock(mutex_);
    return std::exchange(wrapper_, nullptr);
}

// --- Download

result_t ProductUpdateTask::PostDownloadVerInfoOrDistr(std::u16string_view url, bool setupPresent,
                                                       bool isBeta) {
    return queue_.Post([self = shared_from_this(), url = string16_t(url), setupPresent, isBeta] {
        self->DownloadVerInfoOrDistr(url, setupPresent, isBeta);
    });
}

void ProductUpdateTask::DownloadVerInfoOrDistr(std::u16string_view url, bool setupPresent, bool isBeta) {
    const auto wrapper = Wrapper();
    if (!wrapper) {
        TUVA_TRACE(tracer_.get(), 700) << "DownloadVerInfoOrDistr: no setup process";
        return;
    }
    std::uint32_t status = kNoDownloadStatus, errorCode = 0;
    SetupInfo info;
    const auto step = [&](const char* name, auto action) {
        if (Succeeded(Guarded(tracer_.get(), action))) return;
        status = kNoDownloadStatus;
        TUVA_TRACE(tracer_.get(), 700)
            << name << " failed: " << WriteHex32{status} << ", error code: " << WriteHex32{errorCode};
    };
    step("DownloadVerInfo",
         [&] { return wrapper->DownloadVerInfo(url, setupPresent, status, errorCode, isBeta); });
    if (status == kDownloaded) {
        step("DownloadRemainingDistributive", [&] {
            if (!setupPresent) sink_->OnSetupDownloaded();
            return wrapper->DownloadRemainingDistributive(status, errorCode, isBeta);
        });
    }
    wrapper->GetSetupInfo(info);
    Check(sink_->OnDownloadEvent(status, errorCode, info));
    if (status == kDownloaded) std::ignore = PrepareUpdateStorageKey(*locator_);
}

// --- Installation

result_t ProductUpdateTask::PostStartInstallation(bool withOldDataDir, std::u16string_view campaignId,
                                                  bool isBeta, bool withoutReboot,
                                                  std::u16string_view extraArguments) {
    return queue_.Post([self = shared_from_this(), withOldDataDir, campaignId = string16_t(campaignId),
                        isBeta, withoutReboot, extraArguments = string16_t(extraArguments)] {
        std::uint32_t processId = 0;
        const result_t result = Guarded(self->tracer_.get(), [&] {
            return self->StartInstallation(withOldDataDir, campaignId, isBeta, withoutReboot, extraArguments,
                                           processId);
        });
        if (processId != 0) {  // the setup stores its own result
            self->sink_->OnInstallationStarted(processId);
        } else {
            self->sink_->OnInstallationStartFailed(Failed(result) ? result : eUnexpected);
        }
    });
}

result_t ProductUpdateTask::StartInstallation(bool withOldDataDir, std::u16string_view campaignId,
                                              bool isBeta, bool withoutReboot,
                                              std::u16string_view extraArguments, std::uint32_t& processId) {
    if (stopped_) return eOperationCancelled;
    const auto wrapper = Wrapper();
    if (!wrapper) {
        TUVA_TRACE(tracer_.get(), 700) << "StartInstallation: no setup process";
        return eOperationCancelled;
    }
    const UpdateRegistryLocation ofProduct = MakeProductRegistryLocation(*locator_);
    ofProduct.RemoveRegistryNode();
    const result_t created = TUVA_TRY(tracer_.get(), detail::CreateRegistryKey(ofProduct.KeyPath(), false));
    if (Failed(created)) return created;

    string16_t arguments = u"-s -force";
    if (withoutReboot) arguments += u" -tfu_without_reboot";
    arguments += ofProduct.RegistryKeyArgument();
    arguments += MakeSetupResultLocation(*locator_).RegistryKeyArgument();
    arguments += BuildCampaignArguments(*locator_, withOldDataDir, campaignId, extraArguments);
    const result_t result = wrapper->StartInstallation(arguments, processId, isBeta);
    TUVA_TRACE(tracer_.get(), 700) << "Start inst res: " << result;
    return result;
}

result_t ProductUpdateTask::PostStartInteractive(bool withOldDataDir, std::u16string_view extraArguments) {
    return queue_.Post(
        [self = shared_from_this(), withOldDataDir, extraArguments = string16_t(extraArguments)] {
            self->StartInteractive(withOldDataDir, extraArguments);
        });
}

void ProductUpdateTask::StartInteractive(bool withOldDataDir, std::u16string_view extraArguments) {
    if (stopped_) return;
    const auto wrapper = Wrapper();
    if (!wrapper) {
        TUVA_TRACE(tracer_.get(), 700) << "StartInteractive: no setup process";
        return;
    }
    string16_t arguments = withOldDataDir ? OldProductDataDirArgument(*locator_) : string16_t();
    if (!extraArguments.empty()) arguments.append(u" ").append(extraArguments);
    Check(wrapper->StartInteractive(arguments));
}

// --- Stopping

void ProductUpdateTask::CancelDownloading() {
    if (stopped_) return;
    TUVA_TRACE(tracer_.get(), 700) << "ProductUpdateTask::CancelDownloading";
    if (const auto wrapper = TakeWrapper()) wrapper->CancelDownloading();
}

void ProductUpdateTask::Stop() {
    TUVA_TRACE(tracer_.get(), 700) << "ProductUpdateTask::Stop";
    if (stopped_.exchange(true)) return;
    if (const auto wrapper = TakeWrapper()) wrapper->Stop();
}

}  // namespace bl::product_update
