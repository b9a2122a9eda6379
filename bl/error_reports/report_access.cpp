/*
 * Opens and deletes report files with the service's rights or the caller's, as isOfCaller of each
 * file says. The constructor stores the caller's token, and AsCaller impersonates with it for a
 * single operation.
 */
#include "report_access.h"

#include "report_folders.h"
#include "tuva/windows/without_links.h"

namespace bl::error_reports {

using tuva::result_t;

ReportFileAccess::ReportFileAccess(tuva::ITracer* tracer) : tracer_(tracer) {
    tuva::Check(OpenEffectiveToken(caller_));
}

result_t ReportFileAccess::Open(const error_reporting::ReportFileToSend& file,
                                tuva::windows::Handle& handle) const {
    if (!file.isOfCaller)
        return tuva::filesystem::OpenFileWithoutLinks(file.path, winapi::GENERIC_READ, kShareAll, 0, handle);
    return AsCaller([&] {
        // The error code is read while still impersonating, because ending that could overwrite
        // the thread's last error.
        handle = tuva::windows::Handle(winapi::CreateFileW(file.path.c_str(), winapi::GENERIC_READ, kShareAll,
                                                           nullptr, winapi::OPEN_EXISTING, 0, {}));
        return handle ? tuva::sOk : tuva::windows::ResultCodeFromLastError();
    });
}

result_t ReportFileAccess::Delete(const error_reporting::ReportFileToSend& file) const {
    const auto remove = [&] { return DeleteFileWithoutLinks(file.path, tracer_.get()); };
    return file.isOfCaller ? AsCaller(remove) : remove();
}

}  // namespace bl::error_reports
