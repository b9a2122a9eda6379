// Reports errors and crashes, with details about the product's updates.
#pragma once

#include <functional>

#include "bl/core/logic_base.h"
#include "bl/core/persistent_param.h"
#include "bl/statistics/error_watch_cache.h"
#include "ostrel/services.h"

namespace bl::statistics {

// Returns the trace level for a result.
inline std::uint32_t LevelOf(tuva::result_t result) {
    return Failed(result) ? 300 : 700;
}
bool IsWellFormed(std::u16string_view text);

// Reads the result as a code of the older framework, in which 1 is plain success.
template <class Send>
tuva::result_t AnswerAsOstrel(tuva::ITracer* tracer, Send send) {
    return ost_tuva::OstrelErrorToTuvaResult(ost::error_t{Code(tuva::Guarded(tracer, send))});
}

// Thread-safe.
class ErrorEvents {
public:
    // `lastUpdate` returns an invalid time if there was no update.
    ErrorEvents(const product_platform::LogicBase& logic, ErrorWatchCache& errorWatch,
                std::function<tuva::DateTime()> lastUpdate)
        : logic_(logic),
          errorWatch_(errorWatch),
          lastUpdate_(std::move(lastUpdate)),
          installedUpdateDate_(*tuva::Get<product_platform::IBlPersistentStorage>(*logic.context().locator),
                               {"Statistics", "InstalledUpdateDate"}) {}

    // Returns the result of ErrorWatchCache.
    tuva::result_t SendInfo(const ErrorInfo& error);
    // Return 1 if the report was sent.
    tuva::result_t Send(const ErrorInfo& error) { return AsEvent(SendInfo(error)); }
    tuva::result_t SendDump(DumpInfo dump);

    // --- The updater's dates. Error reports include the server's date until the update ends. All reports
    // include the date of the installed update.
    void NoteFetchedUpdate(std::u16string_view date);
    void NoteServerDate(std::u16string_view date);
    void NoteEndOfUpdate();

private:
    tuva::ITracer* tracer() const { return logic_.tracer(); }
    tuva::result_t AsEvent(tuva::result_t sent) const;
    ErrorInfo Completed(ErrorInfo error);
    tuva::string16_t UpdateRoot() const;
    tuva::DateTime BasesReleaseDate() const;

    const product_platform::LogicBase& logic_;
    ErrorWatchCache& errorWatch_;
    const std::function<tuva::DateTime()> lastUpdate_;

    std::mutex mutex_;  // guards the rest
    tuva::string16_t pendingUpdateDate_, serverUpdateDate_;
    product_platform::PersistentParam<tuva::string16_t> installedUpdateDate_;
};

}  // namespace bl::statistics
