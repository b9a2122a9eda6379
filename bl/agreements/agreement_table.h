// All versions of all agreements, with the user's answers.
#pragma once

#include <span>
#include <vector>

#include "bl/agreements/manager_settings.h"

namespace licensing::agreements {

struct AgreementEntry {
    tuva::string8_t id;
    tuva::string8_t version;  // never empty
    tuva::string8_t type;
    tuva::DateTime modificationTime;
    AgreementState state = AgreementState::NotAccepted;
    bool auxiliary = false;

    bool IsAccepted() const { return state == AgreementState::Accepted; }
};

tuva::trace::TraceStream& operator<<(tuva::trace::TraceStream& out, const AgreementEntry& entry);

// Only the answers change. Pointers to entries survive moving the table.
class AgreementTable {
public:
    AgreementTable() = default;
    explicit AgreementTable(const AgreementsManagerSettings& settings);  // throws if a version is empty
    AgreementTable(AgreementTable&&) = default;
    AgreementTable& operator=(AgreementTable&&) = default;

    // Sorted by ID, then in the order of the settings, so auxiliary versions come last.
    std::span<const AgreementEntry> entries() const { return entries_; }
    std::span<AgreementEntry> Versions(std::string_view id);

    // These return null if there is no such entry.
    AgreementEntry* FindDefault(std::string_view id);
    AgreementEntry* FindVersion(std::string_view id, std::string_view version);
    AgreementEntry* Find(std::string_view id, std::string_view version) {
        return version.empty() ? FindDefault(id) : FindVersion(id, version);
    }

private:
    std::vector<AgreementEntry> entries_;
};

}  // namespace licensing::agreements
