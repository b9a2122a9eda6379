#include "host/process/package.h"

#include "bl/statistics/additional_info.h"
#include "host/console/console.h"
#include "host/statistics/statistics_file.h"

namespace host::statistics {
namespace {

// Holds no object of the module, which could not be unloaded then.
class StatisticInfoProvider final : public tuva::Implements<tuva::IStatisticInfoProvider> {
public:
    explicit StatisticInfoProvider(Host& host) : locator_(*host.locator) {}

    tuva::result_t GetInfo(tuva::SerId id, tuva::vector_t<std::uint8_t>& bytes) override {
        tuva::InterfacePtr<IZephAdditionalInfoProvider> provider;
        const tuva::result_t found =
            tuva::GetInterfaceNoThrow(locator_, provider, Code(bl::statistics::kAdditionalInfoProviderClass));
        return Failed(found) ? found : provider->GetAdditionalInfo(id, bytes);
    }

private:
    tuva::IServiceLocator& locator_;
};

void Serve(Host& host) {
    host.Serve<StatisticsFile>();
    host.Serve<StatisticInfoProvider>();
}

void ListStatistics(Console& console, Arguments) {
    std::vector<std::string> lines;
    if (Failed(tuva::Guarded(console.host.tracer.get(),
                             [&] { lines = console.host.Get<StatisticsFile>().Lines(); })))
        throw std::runtime_error("their file can't be read");
    if (lines.empty()) console.Say("Nothing was sent.");
    for (const std::string& line : lines) console.Say(line);
}

constexpr Command kCommands[] = {
    {"statistics", "", "prints what was sent", ListStatistics,
     "One record a line, after the id of its stream. They go to statistics.txt in the product's data "
     "folder."},
};

}  // namespace

extern const Package kPackage{
    .serve = Serve,
    .subject = "Statistics",
    .commands = kCommands,
};

}  // namespace host::statistics
