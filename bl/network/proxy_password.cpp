#include "proxy_password.h"

#include "bl/product/password_crypt.h"

namespace bl::network {
namespace {

using product_platform::secure::crypt_mode;
using tuva::result_t;

result_t CryptPassword(tuva::IServiceLocator& locator, tuva::ITracer* tracer, crypt_mode cryptMode,
                       tuva::string16_t& passwd) {
    tuva::InterfacePtr<product_platform::IPasswordCrypt> passwordCrypt;
    const result_t found = GetInterfaceNoThrow(locator, passwordCrypt);
    if (Failed(found)) return TraceFailure(tracer, found, "GetInterface(sl, passwordCrypt.Ref())");
    return TUVA_TRY(tracer, passwordCrypt->Crypt(passwd, cryptMode));
}

}  // namespace

tuva::string16_t EncryptPassword(tuva::IServiceLocator& locator, tuva::ITracer* tracer,
                                 std::u16string_view password) {
    tuva::string16_t text(password);
    const tuva::WipeAtEnd wipe(text);  // still the plain password if encrypting fails
    tuva::Check(CryptPassword(locator, tracer, crypt_mode::Encrypt, text));
    return tuva::string16_t(text);
}

std::optional<tuva::sensitive_string16_t> DecryptPassword(tuva::IServiceLocator& locator,
                                                          tuva::ITracer* tracer, std::u16string_view stored) {
    tuva::string16_t text(stored);
    const tuva::WipeAtEnd wipe(text);
    if (Failed(CryptPassword(locator, tracer, crypt_mode::Decrypt, text))) return std::nullopt;
    return tuva::sensitive_string16_t(text);
}

}  // namespace bl::network
