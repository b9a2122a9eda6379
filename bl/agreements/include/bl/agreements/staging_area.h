// Registry names for staged answers. Each agreement has a key below the group's key.
#pragma once

namespace bl::agreements {

inline constexpr char AgreementsDataGroupName[] = "Agreements";        // created by the setup
inline constexpr char AgreementsValueName[] = "Accepted";              // a number
inline constexpr char AgreementsTimeValueName[] = "ModificationTime";  // ticks, as decimal text
inline constexpr char AgreementsVersionValueName[] = "Version";        // missing or empty for the current one

}  // namespace bl::agreements
