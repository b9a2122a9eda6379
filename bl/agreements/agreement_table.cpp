/*
 * Keeps every configured agreement version in one vector sorted by ID, so that all versions of an
 * ID lie side by side and a binary search finds them. The constructor fills and sorts the vector;
 * the lookups then rely on that order and hand out pointers into it. An entry can also be written
 * to the trace.
 */
#include "agreement_table.h"

#include <algorithm>

namespace licensing::agreements {
namespace {

std::string_view IdOf(const AgreementEntry& entry) {
    return entry.id;
}

const char* GetName(AgreementState state) {
    switch (state) {
        case AgreementState::NotAccepted:
            return "non accepted";
        case AgreementState::Accepted:
            return "accepted";
        case AgreementState::Rejected:
            return "rejected";
    }
    return "unknown state type";
}

}  // namespace

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const AgreementEntry& entry) {
    out << "Agreement " << entry.id << "(" << entry.version << ") is " << GetName(entry.state);
    if (entry.state != AgreementState::NotAccepted) out << ", modification date = " << entry.modificationTime;
    return out;
}

AgreementTable::AgreementTable(const AgreementsManagerSettings& settings) {
    for (const bool auxiliary : {false, true}) {
        for (const auto& [id, version, type] :
             auxiliary ? settings.auxiliaryAgreements : settings.agreements) {
            if (version.empty()) throw tuva::CheckFailedException() << "Empty version is not allowed";
            entries_.push_back({.id = id, .version = version, .type = type, .auxiliary = auxiliary});
        }
    }
    // The sort must be stable to keep main versions ahead of auxiliary ones: main A(2), A(1) and
    // auxiliary A(3) stay 2, 1, 3, so FindDefault gives A(2).
    std::ranges::stable_sort(entries_, {}, IdOf);
}

std::span<AgreementEntry> AgreementTable::Versions(std::string_view id) {
    const auto [begin, end] = std::ranges::equal_range(entries_, id, {}, IdOf);
    return {begin, end};
}

AgreementEntry* AgreementTable::FindDefault(std::string_view id) {
    const auto versions = Versions(id);
    // An auxiliary entry in front means that the ID has no main version, and so no default.
    return versions.empty() || versions.front().auxiliary ? nullptr : &versions.front();
}

AgreementEntry* AgreementTable::FindVersion(std::string_view id, std::string_view version) {
    for (AgreementEntry& entry : Versions(id))
        if (entry.version == version) return &entry;
    return nullptr;
}

}  // namespace licensing::agreements
