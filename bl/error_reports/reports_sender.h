// Packs and uploads the files of one request, on the thread that runs it.
#pragma once

#include "bl/core/product_hotfix.h"
#include "reports_uploader.h"

namespace bl::error_reports {

class ErrorReportsSender : tuva::ModuleObject {
public:
    using Callback = tuva::InterfacePtr<error_reporting::ISendReportsCallback>;

    // On the thread of the caller, whose rights count for the files that he alone has named. Throws.
    ErrorReportsSender(tuva::IServiceLocator& locator, Callback callback,
                       product_platform::IProductHotfix& hotfix,
                       error_reporting::ErrorReportsSenderSettings settings);

    void Run();     // once; ends with the one result
    void Cancel();  // from any thread; Run ends soon

private:
    using Result = error_reporting::SendResult;
    using Stage = error_reporting::SendStage;

    tuva::ITracer* tracer() const { return tracer_.get(); }

    Result Send();
    void SendAll();
    void CollectSystemInfo();
    void CollectDetects();
    tuva::string16_t Expand(std::u16string_view name) const;
    bool SendArchive(const ReportArchive& archive);
    void SendPackedEarlier();
    void RemoveSentFiles(std::uint32_t typeMask);
    void SetProgress(Stage stage, std::uint32_t percent);

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const tuva::InterfacePtr<tuva::IServiceLocator> locator_;
    const Callback callback_;
    const ReportFileAccess access_;
    error_reporting::ErrorReportsSenderSettings settings_;
    tuva::string16_t systemInfo_;  // our own file of it

    // As they were told.
    Stage stage_ = Stage::Done;
    std::uint32_t percent_ = 0;

    ErrorReportsUploader uploader_;
};

}  // namespace bl::error_reports
