// Where answers wait that were given before the product ran: below its data key, a key for each agreement.
#pragma once

namespace bl::agreements {

inline constexpr char AgreementsDataGroupName[] = "Agreements";        // the setup creates it
inline constexpr char AgreementsValueName[] = "Accepted";              // a number
inline constexpr char AgreementsTimeValueName[] = "ModificationTime";  // the ticks, as decimal text
inline constexpr char AgreementsVersionValueName[] = "Version";        // missing or empty: the current one

}  // namespace bl::agreements
