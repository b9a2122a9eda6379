#include "error_events.h"

#include "tuva/host/bases_info.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::statistics {
namespace {

using tuva::DateTime;
using tuva::result_t;
using tuva::trace::WriteHex32;

DateTime OrZero(DateTime time) {
    return time.IsValid() ? time : DateTime();
}

}  // namespace

bool IsWellFormed(std::u16string_view text) {
    for (tuva::text::Utf16CharConverter characters(text); !characters.AtEnd();)
        if (characters.Decode() == U'\uFFFD') return false;
    return true;
}

// --- Sending ------------------------------------------------------------------------------------------

result_t ErrorEvents::SendInfo(const ErrorInfo& error) {
    return errorWatch_.SendProductError(
        [&](ProductErrorInfo& record) { record.error_info = Completed(error); });
}

result_t ErrorEvents::SendDump(DumpInfo dump) {
    {
        std::scoped_lock lock(mutex_);
        dump.update_date_local = installedUpdateDate_;
    }
    dump.root_index_file_name = UpdateRoot();
    dump.last_update_time = OrZero(lastUpdate_());
    return AsEvent(errorWatch_.SendProductDump(dump));
}

result_t ErrorEvents::AsEvent(result_t sent) const {
    if (Failed(sent)) {
        TUVA_TRACE(tracer(), 300) << "Failed to send event via ZEPH transport: " << WriteHex32{Code(sent)};
        return sent;
    }
    TUVA_TRACE(tracer(), 700) << "Event has been sent via ZEPH transport";
    return tuva::Result(Code(ost::sDecided));
}

ErrorInfo ErrorEvents::Completed(ErrorInfo error) {
    {
        std::scoped_lock lock(mutex_);
        error.update_date_local = installedUpdateDate_;
        error.update_date_server = serverUpdateDate_;
    }
    error.root_index_file_name = UpdateRoot();
    error.last_update_time = OrZero(lastUpdate_());
    error.bases_release_date = BasesReleaseDate();
    TUVA_TRACE(tracer(), 800) << "[error_type=" << error.error_type
                              << "];[error_system=" << error.error_system
                              << "];[error_detail=" << error.error_detail
                              << "];[error_info=" << error.error_info
                              << "];[root_index_file_name=" << error.root_index_file_name
                              << "];[update_date_local=" << error.update_date_local
                              << "];[update_date_server=" << error.update_date_server
                              << "];[last_update_time=" << error.last_update_time
                              << "];[bases_release_date=" << error.bases_release_date << "];";
    return error;
}

tuva::string16_t ErrorEvents::UpdateRoot() const {
    return tuva::GetEnvironmentStringImpl(logic_.context().environment.get(), u"%UpdateRoot%");
}

DateTime ErrorEvents::BasesReleaseDate() const {
    const auto provider = tuva::TryGet<tuva::IAVBasesInfoProvider2>(*logic_.context().locator);
    if (!provider) {
        TUVA_TRACE(tracer(), 500) << "Bases info provider not available";
        return {};
    }
    tuva::BasesInfo bases;
    const result_t result = provider->GetBasesInfo(bases);
    if (Succeeded(result)) return bases.date;
    TUVA_TRACE(tracer(), 300) << "Failed to get bases info: " << WriteHex32{Code(result)};
    return {};
}

// --- Dates --------------------------------------------------------------------------------------------

void ErrorEvents::NoteFetchedUpdate(std::u16string_view date) {
    std::scoped_lock lock(mutex_);
    pendingUpdateDate_ = date;
}

void ErrorEvents::NoteServerDate(std::u16string_view date) {
    std::scoped_lock lock(mutex_);
    serverUpdateDate_ = date;
    pendingUpdateDate_.clear();
}

void ErrorEvents::NoteEndOfUpdate() {
    std::scoped_lock lock(mutex_);
    serverUpdateDate_.clear();
    if (!pendingUpdateDate_.empty()) installedUpdateDate_ = std::exchange(pendingUpdateDate_, {});
}

}  // namespace bl::statistics
