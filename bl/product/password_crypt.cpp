#include "bl/product/password_crypt.h"

#include <cstring>

#include "bl/core/package.h"
#include "bl/crypto/crypto_api.h"
#include "constants.h"
#include "tuva/base64.h"
#include "tuva/secure.h"
#include "tuva/text.h"
#include "winapi/crypto.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;
using huxwend_common::crypto_provider::Bytes;
using huxwend_common::crypto_provider::ByteVector;
using huxwend_common::crypto_provider::ISafeCryptoAPI;

constexpr std::uint32_t kFlags = winapi::CRYPTPROTECT_LOCAL_MACHINE | winapi::CRYPTPROTECT_UI_FORBIDDEN;

// Callers take eNotSupported to mean "not encrypted", which would be wrong for a damaged text.
result_t AsRefusal(result_t result) {
    return result == eNotSupported ? eInvalidSignature : result;
}

class PaswordCrypt final : public Implements<IPasswordCrypt> {
public:
    static constexpr ClassId kClassId{0xB4DDE122};

    explicit PaswordCrypt(IServiceLocator& locator)
        : tracer_(MakeComponentTracer(locator, "PaswordCrypt")), api_(Get<ISafeCryptoAPI>(locator)) {}

    result_t Crypt(string16_t& text, secure::crypt_mode mode) override {
        return AsRefusal(Guarded(tracer_.get(), [&] {
            if (mode == secure::crypt_mode::Encrypt) return Encrypt(text);
            return mode == secure::crypt_mode::Decrypt ? Decrypt(text) : eInvalidArgument;
        }));
    }

    result_t LegacyCryptoHelperCryptPassword(string16_t& text, secure::crypt_mode mode) override {
        return Crypt(text, mode);
    }

    result_t Protect(std::u16string_view text, ByteVector& bytes) override {
        if (text.empty()) return bytes.clear(), sOk;
        return Guarded(tracer_.get(), [&] {
            const Bytes clear(reinterpret_cast<const std::uint8_t*>(text.data()), 2 * text.size());
            ByteVector block;
            Check(api_->ProtectData(clear, kEntropy, kFlags, block));
            block.insert(block.begin(), std::begin(kMark), std::end(kMark));
            bytes = std::move(block);
        });
    }

    result_t Unprotect(Bytes bytes, string16_t& text) override {
        if (bytes.empty()) return text.clear(), sOk;
        if (bytes.size() < sizeof(kMark) || std::memcmp(bytes.data(), kMark, sizeof(kMark)) != 0)
            return eNotSupported;
        return AsRefusal(Guarded(tracer_.get(), [&] {
            ByteVector clear;
            const WipeAtEnd wipe(clear);
            Check(api_->UnprotectData(bytes.subspan(sizeof(kMark)), kEntropy, kFlags, clear));
            Check(!clear.empty() && clear.size() % 2 == 0);
            text.resize(clear.size() / 2);
            std::memcpy(text.data(), clear.data(), clear.size());
        }));
    }

private:
    result_t Encrypt(string16_t& text) {
        ByteVector bytes;
        if (const result_t result = Protect(text, bytes); Failed(result)) return result;
        auto encrypted = text::Cast<string16_t>(text::EncodeBase64(bytes));
        Wipe(text.data(), 2 * text.size());
        text = std::move(encrypted);
        return sOk;
    }

    result_t Decrypt(string16_t& text) {
        return Unprotect(text::DecodeBase64(text::Utf16ToUtf8(text)), text);
    }

    const InterfacePtr<ITracer> tracer_;
    const InterfacePtr<ISafeCryptoAPI> api_;
};

class CryptoHelperProviderService final : public Implements<ICryptoHelperService> {
public:
    static constexpr ClassId kClassId{0x71052B2B};

    explicit CryptoHelperProviderService(IServiceLocator& locator) : locator_(&locator) {}

    result_t CreateService(void** slot) override {
        return slot ? locator_->GetInterface(IPasswordCrypt::kIid, 0, slot) : eInvalidArgument;
    }

private:
    const InterfacePtr<IServiceLocator> locator_;
};

}  // namespace

extern const ServiceObject kPaswordCrypt = ServiceObject::Of<PaswordCrypt>();
extern const ServiceObject kCryptoHelperProviderService = ServiceObject::Of<CryptoHelperProviderService>();

}  // namespace bl::product
