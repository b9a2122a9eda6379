#include <algorithm>

#include "bl/updater/bases_rebuild_statistics.h"
#include "reporters.h"
#include "tuva/expect.h"

namespace bl::statistics {
namespace {

using tuva::result_t;
using tuva::trace::WriteHex32;
using Message = updater::BasesRebuildStatistics;

constexpr std::uint32_t kUpdaterError = 5;  // type of error
constexpr std::uint32_t kReportedCodes[] = {0x85DC0006, 0x05DC000B, 0x05DC000C, 0x85DC000E,
                                            0x85DC0011, 0x85DC0015, 0x85DC0016, 0x85DC001C,
                                            0x85DC001D, 0x85DC001E, 0x85DC0026, 0x05DC0027};

}  // namespace

result_t UpdaterReporter::OnMessage(const Message& message) {
    switch (message.eventCode) {
        case Message::UpdateFetched:
        case Message::ServerDateKnown:
            // Later reports include these dates, so a malformed one would spoil them.
            if (!TUVA_EXPECT(logic_.tracer(), IsWellFormed(message.text))) return tuva::eInvalidArgument;
            message.eventCode == Message::UpdateFetched ? events_.NoteFetchedUpdate(message.text)
                                                        : events_.NoteServerDate(message.text);
            return tuva::sOk;
        case Message::BasesRebuilt:
            ReportErrorCode(message.resultCode);
            return tuva::sOk;
        case Message::UpdateEnded:
            ReportErrorCode(message.resultCode);
            events_.NoteEndOfUpdate();
            return tuva::sOk;
        default:
            return tuva::sOk;
    }
}

void UpdaterReporter::ReportErrorCode(std::uint32_t code) {
    if (!enabled_) {
        TUVA_TRACE(logic_.tracer(), 700) << "Sending of the updater error codes is disabled";
    } else if (code != Message::kCompleted && !std::ranges::count(kReportedCodes, code)) {
        TUVA_TRACE(logic_.tracer(), 300)
            << "Updater error code (" << WriteHex32{code} << ") was not found in the set for sending";
    } else {
        const result_t sent = events_.Send({.error_type = kUpdaterError, .error_system = code});
        TUVA_TRACE(logic_.tracer(), LevelOf(sent))
            << "Updater error code (" << WriteHex32{code}
            << ") for ErrorInfo was sent. Status: " << WriteHex32{Code(sent)};
    }
}

}  // namespace bl::statistics
