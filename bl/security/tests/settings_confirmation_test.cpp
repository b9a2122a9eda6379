/*
 * Checks how ConfirmSettingsOperation turns the controller's answer into yes or no. One object
 * plays both the locator and the controller, and each row sets the result of the lookup, the
 * result of the request and the verdict.
 */
#include <gtest/gtest.h>

#include "bl/security/secure_desktop.h"

namespace huxwend_common {
namespace {

using namespace tuva;

struct Answer {
    result_t lookUp, result;
    std::int32_t verdict;
};

class Desktop final : public Implements<IServiceLocator, secure_desktop::ISecureDesktopController> {
public:
    explicit Desktop(const Answer& answer) : answer_(answer) {}

    // Clears the output first, so a failed lookup leaves no stale pointer, and otherwise hands out
    // this same object as the controller.
    result_t GetInterface(InterfaceId iid, std::uint32_t, void** out) override {
        *out = nullptr;
        return Failed(answer_.lookUp) ? answer_.lookUp : QueryInterface(iid, out);
    }
    result_t RequestSecureDesktop(secure_desktop_request_reason, secure_desktop_request_mode, const char16_t*,
                                  std::int32_t& verdict) override {
        verdict = answer_.verdict;
        return answer_.result;
    }

private:
    const Answer answer_;
};

TEST(SettingsConfirmationTest, AllowsOnlyApprovedOrUnprotectedOperations) {
    // A verdict of 1 counts only with exactly sOk; sFalse is not enough. A controller that is not
    // supported allows the operation, but another lookup error such as eNotReady refuses it.
    const std::pair<Answer, bool> cases[] = {
        {{sOk, sOk, 1}, true},
        {{sOk, sOk, 0}, false},
        {{sOk, sFalse, 1}, false},
        {{sOk, eUnexpected, 1}, false},
        {{eInterfaceNotSupported, sOk, 0}, true},
        {{eNotReady, sOk, 1}, false},
    };
    for (const auto& [answer, allowed] : cases)
        EXPECT_EQ(
            ConfirmSettingsOperation(*Make<Desktop>(answer), secure_desktop_request_reason::ChangeSettings,
                                     secure_desktop_request_mode::Default),
            allowed);
}

}  // namespace
}  // namespace huxwend_common
