// Packs and uploads the files of a single request, on the thread that calls `Run`.
#pragma once

#include "bl/core/product_hotfix.h"
#include "reports_uploader.h"

namespace bl::error_reports {

class ErrorReportsSender : tuva::ModuleObject {
public:
    using Callback = tuva::InterfacePtr<error_reporting::ISendReportsCallback>;

    // Stores the identity of the calling thread, for files that aren't known report files. Throws on failure.
    ErrorReportsSender(tuva::IServiceLocator& locator, Callback callback,
                       product_platform::IProductHotfix& hotfix,
                       error_reporting::ErrorReportsSenderSettings settings);

    void Run();     // call only once; reports one result
    void Cancel();  // callable on any thread; ends `Run` soon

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
    tuva::string16_t systemInfo_;  // path of the temporary file

    // Last reported values
    Stage stage_ = Stage::Done;
    std::uint32_t percent_ = 0;

    ErrorReportsUploader uploader_;
};

}  // namespace bl::error_reports
