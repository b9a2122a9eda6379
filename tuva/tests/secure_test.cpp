/*
 * Checks that a scope guard zeroes a container without changing its size, and that secrets are
 * compared by exact content and length.
 */
#include "tuva/secure.h"

#include <gtest/gtest.h>

namespace tuva {
namespace {

TEST(SecureTest, WipesAContainerAtTheEndOfAScope) {
    std::vector<char16_t> password{u'a', u'b'};
    {
        const WipeAtEnd wipe(password);
    }
    EXPECT_EQ(password, std::vector<char16_t>(2));
}

TEST(SecureTest, ComparesSecretsCompletely) {
    EXPECT_TRUE(EqualSecrets(u"", u""));
    EXPECT_TRUE(EqualSecrets(u"0A1B", u"0A1B"));
    // The low bytes of the last text spell "0A1B", so comparing only those would wrongly succeed.
    for (const char16_t* other : {u"0a1B", u"0A1C", u"0A1", u"0A1BB", u"", u"\x130\x141\x131\x142"})
        EXPECT_FALSE(EqualSecrets(u"0A1B", other));
}

}  // namespace
}  // namespace tuva
