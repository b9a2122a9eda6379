/*
 * Stores answers in the registry, with one key per agreement ID below a common group key. The
 * constructor opens the group key, and the other methods work below it. An answer needs its
 * accepted flag and its time, while the version may be missing. Missing values and a damaged time
 * make Read return nothing, but failed reads and wrong types throw.
 */
#include "staged_facts.h"

#include <charconv>

#include "bl/agreements/staging_area.h"
#include "bl/core/product_info.h"
#include "tuva/expect.h"
#include "tuva/host/storage_tree.h"
#include "tuva/text.h"

namespace bl::agreements {
namespace {

using namespace tuva;

// Returns false only for missing data. Throws on other failures: unreadable data must not count as missing.
bool IsThere(result_t read) {
    if (IsNotFound(read)) return false;
    // Gives a wrong type the same exception as in ReadValue, whichever of the two notices it.
    if (read == eInvalidType) throw std::bad_cast();
    Check(read);
    return true;
}

template <class T>
std::optional<T> ReadValue(IStorage& node, std::string_view name) {
    variant_t value;
    if (!IsThere(node.GetValue(name, value))) return std::nullopt;
    if (!value.Get<T>()) throw std::bad_cast();
    return std::move(*value.Get<T>());
}

// The whole text must be a number: "5" gives 5 ticks, while "" and "5x" give nothing. Write stores
// the ticks as a signed number, so the cast back restores large values too.
std::optional<DateTime> ParseTicks(std::string_view text) {
    std::int64_t ticks = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), ticks);
    if (error != std::errc() || end != text.end()) return std::nullopt;
    return DateTime(static_cast<std::uint64_t>(ticks));
}

}  // namespace

StagedFacts::StagedFacts(IServiceLocator& locator, ITracer* tracer) : tracer_(tracer) {
    InterfacePtr<IRegistryStorageFactory> factory;
    Check(TUVA_TRY(tracer_, GetInterfaceNoThrow(locator, factory)));
    const string8_t path =
        "hklm\\" + text::Utf16ToUtf8(product_info::GetProductInfo().GetProductDataKeyPath());
    InterfacePtr<IStorage> root;
    Check(TUVA_TRY(tracer_, factory->CreateRegistryStorage(path, root, false)));
    Check(TUVA_TRY(tracer_, root->GetNode(AgreementsDataGroupName, agreements_)));
}

result_t StagedFacts::Write(const Fact& fact) {
    // The registry would take the ID for a path.
    if (!TUVA_EXPECT(tracer_, fact.agreementId.find('\\') == string8_t::npos)) return eInvalidArgument;
    InterfacePtr<IStorage> node;
    result_t result = TUVA_TRY(tracer_, storage::GetOrAppendNode(*agreements_, fact.agreementId, node));
    // The flag goes first and the time second. If writing a new key stops between them, Read finds
    // no complete answer.
    if (Succeeded(result)) result = TUVA_TRY(tracer_, node->SetValue(AgreementsValueName, fact.accepted));
    if (Failed(result)) return result;

    DateTime time = fact.modificationTime;
    // A default time means that the caller gave none.
    if (time == DateTime()) {
        time = DateTime::Now();
        TUVA_TRACE(tracer_, 500) << "ScheduleRegisterAgreement: invalid datetime, set current";
    }
    const string8_t ticks = ToString(static_cast<std::int64_t>(time.ticks()));
    result = TUVA_TRY(tracer_, node->SetValue(AgreementsTimeValueName, ticks));
    if (Succeeded(result))
        result = TUVA_TRY(tracer_, node->SetValue(AgreementsVersionValueName, fact.version));
    return Failed(result) ? result : sOk;
}

std::optional<StagedFacts::Fact> StagedFacts::Read(const string8_t& id) {
    InterfacePtr<IStorage> node;
    if (!IsThere(agreements_->GetNode(id, node))) {
        TUVA_TRACE(tracer_, 700) << "Can't get agreement id storage for " << id;
        return std::nullopt;
    }
    const auto accepted = ReadValue<std::uint32_t>(*node, AgreementsValueName);
    // The time is read only if the flag exists. So a time below implies a flag, and `*accepted`
    // can be read without another check.
    const auto ticks = accepted ? ReadValue<string16_t>(*node, AgreementsTimeValueName) : std::nullopt;
    if (!ticks) {
        TUVA_TRACE(tracer_, 700) << "Can't get agreement id storage";
        return std::nullopt;
    }
    const string16_t version = ReadValue<string16_t>(*node, AgreementsVersionValueName).value_or(u"");
    const auto time = ParseTicks(text::Utf16ToUtf8(*ticks));
    if (!time) {
        TUVA_TRACE(tracer_, 300) << "Skip agreement " << id << " with damaged time " << *ticks;
        return std::nullopt;
    }
    // Any flag except 0 counts as accepted, so 2 does too.
    return Fact{id, *time, *accepted != 0, text::Utf16ToUtf8(version)};
}

result_t StagedFacts::Clear() {
    // Keeps the group key itself, which the constructor needs to find next time.
    return storage::ClearChildNodes(*agreements_);
}

}  // namespace bl::agreements
