/*
 * Keeps at most one server override in memory, for one side to set from a URL and another to read
 * as a copy. The URL is parsed before the lock is taken and the value swapped, so a URL that fails
 * to parse leaves the earlier override in force.
 */
#include "bl/vpn/server_override.h"

#include <charconv>

#include "bl/core/logic.h"
#include "tuva/url.h"

namespace bl::vpn {
namespace {

using namespace product_platform;
using namespace vesp;
using tuva::result_t;

// Reads only the leading digits of the port.
ServerOverride ParseServer(std::string_view url) {
    const tuva::network::UrlParts parts = tuva::network::SplitUrl(url);
    tuva::Check(!parts.host.empty());
    ServerOverride server{tuva::string8_t(parts.host)};
    // An empty port, or one that starts with a letter, leaves `server.port` at its initial value.
    // "8443x" gives 8443, and a number too large for the field is rejected.
    const auto read = std::from_chars(parts.port.data(), parts.port.data() + parts.port.size(), server.port);
    tuva::Check(read.ec != std::errc::result_out_of_range);
    return server;
}

class VpnConnectionSettingsOverrider final
    : public Logic<VpnConnectionSettingsOverrider, ManagedByHost,
                   Serves<IVpnConnectionSettingsOverrider, IVpnConnectionSettingsOverride>> {
public:
    static constexpr tuva::ClassId kClassId{0x9D253F97};
    static constexpr char kName[] = "VpnConnectionSettingsOverrider";
    using Logic::Logic;

    result_t SetOverride(const std::optional<tuva::string8_t>& url) override {
        return Guarded([&] {
            std::optional<ServerOverride> server;
            // A null or empty URL leaves `server` empty, so the swap clears the override and the
            // result is `sFalse`.
            if (url && !url->empty()) server = ParseServer(*url);
            std::scoped_lock lock(generalLock_);
            server_.swap(server);
            return server_ ? tuva::sOk : tuva::sFalse;
        });
    }

    result_t GetOverride(ServerOverride& server) override {
        return Guarded([&] {
            std::scoped_lock lock(generalLock_);
            // `server` is left untouched when there is no override.
            if (!server_) return tuva::sFalse;
            server = *server_;
            return tuva::sOk;
        });
    }

private:
    std::optional<ServerOverride> server_;  // guarded by `generalLock_`
};

}  // namespace

extern const LogicRegistryRecord kVpnConnectionSettingsOverrider =
    LogicRegistryRecord::Of<VpnConnectionSettingsOverrider>();

}  // namespace bl::vpn
