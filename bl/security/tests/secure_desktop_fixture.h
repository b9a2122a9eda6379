// Runs the secure desktop with a fake policy and fake prompt hosts.
#pragma once

#include "bl/security/secure_desktop_sessions.h"
#include "ostrel/services.h"
#include "testing/logic_test.h"
#include "tuva/host/authentication_services.h"
#include "winapi/machine/modules.h"
#include "winapi/machine/processes.h"

namespace bl::security {
extern const product_platform::Package kPackage;
}

namespace huxwend_common::secure_desktop {

using authentication::Reason;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::sOk;
using Mode = secure_desktop_request_mode;

// Answers from its fields, which the tests set before a request. The atomic ones are written on
// the threads of requests while the test thread reads them.
struct FakePolicy final : tuva::Implements<tuva::IProductExtensions> {
    result_t GetRequestOptions(Reason, Mode mode, bool& required, bool& option) override {
        lastMode = mode;
        required = passwordRequired;
        option = true;
        return sOk;
    }
    // With neither a password nor a confirmation wanted, Default is approved at once, while
    // AdminPassword still leads to a prompt.
    result_t IsApprovedWithoutPrompt(Reason, Mode mode, bool required, bool& approved) override {
        return approved = !required && !confirms && mode != Mode::AdminPassword, sOk;
    }
    result_t IsPromptDenied(bool& answer) override { return answer = denied, sOk; }
    // Records the id and then fails on purpose: requests must succeed all the same, so the caller
    // may not depend on this result. OnPromptHostTimeout does likewise.
    result_t OnPromptHostStarted(std::uint32_t id) override { return started = id, tuva::eUnexpected; }
    result_t GetPromptOverride(InterfacePtr<tuva::IObject>&) override { return sOk; }
    result_t GetPromptDisplayOption(bool& option) override { return option = false, sOk; }
    result_t OnPromptHostTimeout() override { return ++timeouts, tuva::eUnexpected; }
    result_t GetAskPasswordMode(Reason, std::uint32_t&) override { return sOk; }
    result_t UseCallContextSessionId(bool& use) override { return use = useCallContext, ofCallContext; }

    bool passwordRequired = true, confirms = false, denied = false, useCallContext = false;
    result_t ofCallContext = sOk;
    std::atomic<Mode> lastMode;
    std::atomic<std::uint32_t> started = 0, timeouts = 0;
};

// Stands in for the program that shows the prompts. The three kinds of prompt share Answer, and
// asked grows with each until a test clears it.
struct FakeHost final : tuva::Implements<ISecureDesktopSession> {
    result_t RequestSecureDesktop(Reason, bool, bool, const char16_t*, std::int32_t& said,
                                  std::int64_t& life) override {
        return Answer("confirm", said, life);
    }
    result_t RequestSecureDesktopWithPassword(Reason, bool, bool, const char16_t*, std::u16string_view keys,
                                              tuva::any_struct_t& typed, std::int32_t& said,
                                              std::int64_t& life) override {
        // Copies the text, since a view need not stay valid after the call.
        toggle = keys;
        typed = credentials;
        return Answer("password", said, life);
    }
    result_t RequestSecureDesktopWithAdminPassword(std::int32_t& said, bool) override {
        // This kind of prompt has no lifetime to hand back, so the value is dropped here.
        std::int64_t life;
        return Answer("admin", said, life);
    }
    result_t CancelSecureDesktop() override { return onCancel(), sOk; }

    // Fills in the verdict and lifetime even when result is an error, so a caller that used them
    // in spite of the error would be noticed. onPrompt runs before the fields are read and can
    // still change the current answer.
    result_t Answer(const char* kind, std::int32_t& said, std::int64_t& life) {
        asked += kind;
        onPrompt();
        said = verdict;
        life = timeToLive;
        return result;
    }

    std::int32_t verdict = 1;
    std::int64_t timeToLive = 60 * kTicksPerSecond;
    result_t result = sOk;
    tuva::any_struct_t credentials;
    // Both start as empty lambdas because calling an empty std::function throws. A callback that
    // blocks in onCancel makes the host look hung.
    std::function<void()> onPrompt = [] {}, onCancel = [] {};
    std::string asked;
    std::u16string toggle;
};

// Makes every call come from session 7 over the remote channel.
struct FakeRemoteCall final : tuva::Implements<ost::IRemoteCallState, ost::ICallerSecurityContextSource> {
    // Writes 7 whatever state says, which lets a test see whether the number is ignored when the
    // result is not sOk.
    result_t GetSessionId(std::uint32_t& session) override { return session = 7, state; }
    result_t GetCallContextSessionId(std::uint32_t& session) override { return session = ofContext, sOk; }
    result_t GetCallerToken(InterfacePtr<authentication::IAuthenticationToken>& token) override {
        token = caller;
        return caller ? sOk : tuva::sFalse;
    }

    result_t state = sOk;
    std::uint32_t ofContext = 9;
    InterfacePtr<authentication::IAuthenticationToken> caller;
};

struct SecureDesktopFixture : vesp::LogicTest {
    SecureDesktopFixture() {
        // Fixes the product folder; the prompt program is then expected beside this module, as
        // C:\Product\qmxui.exe.
        machine.modules().SetSelf(u"C:\\Product\\bl_vesp.dll");
        Register(bl::security::kPackage);
        // The policy already exists here although it is declared below, because member
        // initializers run before the constructor body.
        Put<tuva::IProductExtensions>(policy);
    }
    template <class I>
    InterfacePtr<I> Service() {
        return tuva::Get<I>(*locator);
    }

    const InterfacePtr<FakePolicy> policy = tuva::Make<FakePolicy>();
};

}  // namespace huxwend_common::secure_desktop
