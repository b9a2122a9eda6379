// What the migration of old settings asks of the host.
#include "host/process/package.h"

#include "host/process/host.h"
#include "ostrel/records/hips.h"
#include "tuva/host/application_ids.h"
#include "tuva/letter_case.h"

namespace host::migration {
namespace {

// Ids are stored, so the hash (FNV-1a over the units) must never change.
class ApplicationIdCalculator final : public tuva::Implements<tuva::IApplicationIdCalculator> {
public:
    tuva::result_t CalculateId(std::u16string_view name, std::uint64_t& id) override {
        std::uint64_t hash = 0xCBF29CE484222325;
        for (const char16_t unit : name) hash = (hash ^ tuva::text::ToLower(unit)) * 0x100000001B3;
        id = hash | ost::HipsApplication::kCalculated;
        return tuva::sOk;
    }
    tuva::result_t Reset() override { return tuva::sOk; }
};

}  // namespace

extern const Package kPackage{.serve = [](Host& host) { host.Serve<ApplicationIdCalculator>(); }};

}  // namespace host::migration
