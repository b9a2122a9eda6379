#include "bl/core/scheduler.h"
#include "reporters.h"
#include "tuva/expect.h"
#include "tuva/paths.h"

namespace bl::statistics {

using tuva::DateTime;
using tuva::result_t;
using tuva::string16_t;

result_t CrashReporter::OnNewDump(const string16_t& process, const string16_t& module, bool kernelDump,
                                  DateTime dumpTime, DateTime lastUpdate) {
    constexpr product_platform::Schedule::Duration kAfterUpdate = std::chrono::hours(24);
    tuva::ITracer* const tracer = logic_.tracer();
    TUVA_TRACE(tracer, 700) << "New dump received in statistics: process " << process << ", module " << module
                            << ", kernel dump " << (kernelDump ? "yes" : "no") << ", dump time " << dumpTime
                            << ", last update time " << lastUpdate;
    if (!TUVA_EXPECT(tracer, dumpTime.IsValid() && IsWellFormed(process) && IsWellFormed(module)))
        return tuva::eInvalidArgument;
    // Signed, to include dumps from before the update. Without an update, `lastUpdate` is -1: nothing is
    // sent.
    if (static_cast<std::int64_t>(dumpTime.ticks() - lastUpdate.ticks()) > kAfterUpdate.count())
        return tuva::sOk;

    const result_t sent =
        events_.SendDump({.dump_type = kernelDump ? 1u : 2u,
                          .fault_process_name = string16_t(tuva::filesystem::GetFileName(process)),
                          .fault_module_name = module,
                          .dump_create_time = dumpTime});
    TUVA_TRACE(tracer, LevelOf(sent)) << "Dump sending result: " << tuva::trace::WriteHex32{Code(sent)};
    return tuva::sOk;
}

}  // namespace bl::statistics
