/*
 * Gives each SID a small number that stays the same, and keeps all pairs in a single persistent
 * text. A request parses the whole text under the parameter's lock, looks for the SID, and appends
 * a pair with the next number if there is none.
 */
#include "bl/product/system_user_id.h"

#include <charconv>
#include <map>

#include "bl/core/logic.h"
#include "bl/core/persistent_param.h"
#include "tuva/text.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

using Users = std::map<std::uint16_t, std::string_view>;  // maps numbers to SIDs

// Parses "SID=1;SID=2". Returns no users if any part is invalid.
Users ParseUsers(std::string_view registry) {
    Users users;
    for (const std::string_view entry : text::Split(registry, ";")) {
        const std::size_t border = entry.find('=');
        if (border == 0 || border == entry.npos) return {};
        std::uint16_t id = 0;
        const char* const end = std::from_chars(entry.begin() + border + 1, entry.end(), id).ptr;
        // An overflowing number such as 70000 is read to the end but leaves id at 0, so the zero
        // test rejects it too.
        if (end != entry.end() || id == 0 || id == ISystemUserIdProvider::kNoId) return {};
        // Fails if two entries share a number.
        if (!users.emplace(id, entry.substr(0, border)).second) return {};
    }
    return users;
}

class SystemUserIdProvider final
    : public Logic<SystemUserIdProvider, Serves<ISystemUserIdProvider>, ManagedByHost> {
public:
    static constexpr ClassId kClassId{0xB1D40562};
    static constexpr char kName[] = "SystemUserIdProvider";
    using Logic::Logic;

    result_t GetSystemUserId(std::string_view sid, std::uint16_t& id) override {
        // A separator inside a SID would break the stored format.
        if (sid.empty() || sid.find_first_of("=;") != sid.npos) return eInvalidArgument;
        return Guarded([&] {
            std::scoped_lock lock(registry_);
            string8_t registry = registry_;
            // The SIDs are views into the local text, so they must not be read after it is
            // reassigned below.
            const Users users = ParseUsers(registry);
            const auto known = std::ranges::find(users, sid, &Users::value_type::second);
            // The map is ordered by number, so its last entry has the highest. With 1 and 3
            // stored, a new SID gets 4.
            const std::uint16_t last = users.empty() ? 0 : users.rbegin()->first;
            const std::uint16_t number = known != users.end() ? known->first : last + 1;
            if (number == kNoId) return eOutOfMemory;
            if (known == users.end())
                registry = (users.empty() ? "" : registry + ";").append(sid) + "=" + ToString(number);
            Check(registry_.Set(registry));  // also for known users, because storing them may have failed
            id = number;
            return sOk;
        });
    }

private:
    PersistentParam<string8_t> registry_{*this, {"bl.SystemUserIdProvider", "SystemUserIdRegistry"}};
};

}  // namespace

extern const LogicRegistryRecord kSystemUserIdProvider = LogicRegistryRecord::Of<SystemUserIdProvider>();

}  // namespace bl::product
