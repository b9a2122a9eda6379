#include "profile_conversion.h"

#include "bl/product/password_crypt.h"
#include "ostrel/records/profile.h"
#include "ostrel/services.h"
#include "tuva/base64.h"
#include "tuva/secure.h"
#include "tuva/text.h"
#include "tuva/windows/token.h"

namespace bl::bridge {
namespace {

using namespace ost;
using product_platform::IPasswordCrypt;
using product_platform::secure::crypt_mode;
using tuva::result_t;

// Converts an encrypted password to a form that only this machine can decrypt.
void ProtectText(IPasswordCrypt& crypt, cTaskRunAs& account) {
    tuva::string16_t text(account.password);
    const tuva::WipeAtEnd wipe(text);
    const result_t result = crypt.LegacyCryptoHelperCryptPassword(text, crypt_mode::Decrypt);
    if (result == tuva::eNotSupported) return;
    account.password.clear();  // stays empty on failure
    if (Failed(TUVA_TRY(tuva::ModuleTracer(), result))) return;
    tuva::vector_t<std::uint8_t> bytes;
    tuva::Check(crypt.Protect(text, bytes));
    account.password += std::string_view(tuva::text::EncodeBase64(bytes));
}

void UnprotectText(IPasswordCrypt& crypt, cTaskRunAs& account) {
    const auto bytes =
        tuva::text::DecodeBase64(ToUtf8(account.password), {.paddingOptional = true, .skipInvalid = true});
    tuva::string16_t text;
    const tuva::WipeAtEnd wipe(text);
    const result_t result = crypt.Unprotect(bytes, text);
    if (result == tuva::eNotSupported) return;
    tuva::Check(result);
    tuva::Check(crypt.LegacyCryptoHelperCryptPassword(text, crypt_mode::Encrypt));
    account.password = text;
}

cTaskRunAs* FindAccount(Serializable& node) {
    if (auto* const profile = Cast<cProfile>(&node)) return &profile->cfg.runAs;
    if (auto* const config = Cast<cCfg>(&node)) return &config->runAs;
    return Cast<cTaskRunAs>(&node);
}

struct Direction {
    result_t (IOstrelUiProfileHook::*hook)(std::string_view profile, Serializable& node);
    void (*convert)(IPasswordCrypt& crypt, cTaskRunAs& account);
};

void Convert(const Direction& direction, tuva::IServiceLocator& locator, client_type client,
             std::string_view profile, Serializable& node) {
    if (client == client_type::Ui) {
        if (const auto hook = tuva::TryGet<IOstrelUiProfileHook>(locator))
            tuva::Check((hook.get()->*direction.hook)(profile, node));
    }
    cTaskRunAs* const account = FindAccount(node);
    if (account && !account->password.empty()) {
        const tuva::windows::RevertToSelfScope asService;
        if (const auto crypt = tuva::TryGet<IPasswordCrypt>(locator)) direction.convert(*crypt, *account);
    }
    const auto convertAll = [&](auto& children) {
        for (auto& child : children) Convert(direction, locator, client, profile, child);
    };
    if (auto* const configs = Cast<cCfgEx>(&node)) convertAll(configs->children);
    if (auto* const profiles = Cast<cProfileEx>(&node)) convertAll(profiles->children);
}

}  // namespace

void ConvertProfileToUi(tuva::IServiceLocator& locator, client_type client, std::string_view profile,
                        Serializable& node) {
    Convert({&IOstrelUiProfileHook::OnProfileToUi, &ProtectText}, locator, client, profile, node);
}

void ConvertProfileFromUi(tuva::IServiceLocator& locator, client_type client, std::string_view profile,
                          Serializable& node) {
    Convert({&IOstrelUiProfileHook::OnProfileFromUi, &UnprotectText}, locator, client, profile, node);
}

}  // namespace bl::bridge
