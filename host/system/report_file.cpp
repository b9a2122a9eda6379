#include "host/system/report_file.h"

#include "host/framework/files.h"
#include "host/framework/line_file.h"
#include "host/process/host.h"
#include "host/process/installation.h"
#include "tuva/hex.h"
#include "tuva/host/json.h"
#include "tuva/windows/file.h"

namespace host {

using tuva::result_t;

ReportFile::ReportFile(Host& host)
    : locator_(*host.locator), path_(PathIn(kDataFolder, u"event_reports.txt")) {}

result_t ReportFile::WriteReport(tuva::anydescrptr_t report) {
    if (!report.object || !report.descriptor) return tuva::eInvalidArgument;
    return tuva::Guarded(tuva::ModuleTracer(), [&] {
        const tuva::string8_t line = tuva::FormatHex32(static_cast<std::uint32_t>(report.descriptor->id)) +
                                     " " + tuva::WriteObjectAsJson(locator_, report);
        std::scoped_lock lock(mutex_);
        AppendLine(path_, line);
    });
}

result_t ReportFile::Flush() {
    using namespace tuva::filesystem;
    std::scoped_lock lock(mutex_);
    tuva::InterfacePtr<tuva::IIO> file;
    const result_t opened = File::Open(path_, kWrite | kShareRead, Disposition::OpenExisting, file);
    if (IsMissing(opened)) return tuva::sOk;
    return Failed(opened) ? opened : file->Flush();
}

result_t ReportFile::Clear() {
    std::scoped_lock lock(mutex_);
    return SaveFile(path_, {});
}

std::vector<std::string> ReportFile::Lines() const {
    std::scoped_lock lock(mutex_);
    return LoadLines(path_);
}

}  // namespace host
