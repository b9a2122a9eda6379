/*
 * Sets override URLs through one interface and reads the host and port back through the other.
 * Both are looked up in the locator for each call, so the value has to live in the logic behind
 * them. A URL that is refused leaves the last valid override in place.
 */
#include "bl/vpn/server_override.h"

#include "testing/logic_test.h"

namespace bl::vpn {

extern const product_platform::LogicRegistryRecord kVpnConnectionSettingsOverrider;

namespace {

using namespace vesp;

struct ServerOverrideTest : LogicTest {
    ServerOverrideTest() { Register(kVpnConnectionSettingsOverrider); }
    tuva::result_t Set(const std::optional<tuva::string8_t>& url) {
        return tuva::Get<IVpnConnectionSettingsOverrider>(*locator)->SetOverride(url);
    }
    std::optional<ServerOverride> Kept() {
        ServerOverride server;
        if (tuva::Get<IVpnConnectionSettingsOverride>(*locator)->GetOverride(server) == tuva::sFalse)
            return {};
        return server;
    }
};

TEST_F(ServerOverrideTest, KeepsTheHostAndPortOfTheLastValidUrl) {
    EXPECT_FALSE(Kept());
    // A "url:" prefix in any case, the user info and the path are dropped, but the brackets of an
    // IPv6 host stay. A port is read from its leading digits, so "65535x" gives 65535, and "-5"
    // has none and gives 0.
    const std::pair<const char*, ServerOverride> kCases[] = {
        {"vpn.example:8443", {"vpn.example", 8443}},
        {"vpn.example", {"vpn.example", 0}},
        {"uRl:vpn.example:1", {"vpn.example", 1}},
        {"https://anna:secret@[::1]:-5/path", {"[::1]", 0}},
        {"https://vpn.example:65535x", {"vpn.example", 65535}},
    };
    for (const auto& [url, server] : kCases) {
        EXPECT_EQ(Set(url), tuva::sOk) << url;
        EXPECT_EQ(Kept(), server) << url;
    }
    // 65536 is one more than a port can hold, and 18446744073709551617 is 2^64 + 1, which would
    // wrap to port 1 in 64 bits.
    for (const char* url : {"a:65536", "a:18446744073709551617", "anna@:5", "mailto:anna", "[::1"})
        EXPECT_TRUE(Failed(Set(url))) << url;
    EXPECT_EQ(Kept().value().port, 65535);

    EXPECT_EQ(Set(""), tuva::sFalse);
    EXPECT_FALSE(Kept());
    // Sets a value again so that the null below has something to clear.
    EXPECT_EQ(Set("a"), tuva::sOk);
    EXPECT_EQ(Set(std::nullopt), tuva::sFalse);
    EXPECT_FALSE(Kept());
}

}  // namespace
}  // namespace bl::vpn
