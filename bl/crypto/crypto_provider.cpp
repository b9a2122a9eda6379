#include "bl/crypto/crypto_provider.h"

#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "checked_operation.h"
#include "tuva/secure.h"

namespace huxwend_common::crypto_provider {
namespace {

using tuva::Check;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::TraceFailure;
using Handle = ISafeCryptoAPI::Handle;

// Texts that identify the steps of creating keys and hashes in traces.
constexpr char kGenerateKeyHandle[] =
    "generationStrategy->GenerateKeyHandle(*GetCryptoAPI(), GetProviderHandle(), keyHandle)";
constexpr char kImportKeyPairData[] =
    "generationStrategy->ImportKeyPairData( *GetCryptoAPI(), GetProviderHandle(), keyData, "
    "representationMode, keyHandle)";
constexpr char kCreateHash[] = "GetCryptoAPI()->CreateHash(GetProviderHandle(), m_algoType, 0, hashHandle)";
constexpr char kAesKeyFactory[] = "crypto_provider::`anonymous-namespace'::AESCBCKeyFactory";
constexpr char kRsaKeyFactory[] = "crypto_provider::`anonymous-namespace'::RSAKeyFactory";

// Services that all objects here use.
struct Environment {
    InterfacePtr<ISafeCryptoAPI> api;
    InterfacePtr<tuva::ITracer> tracer;
};

// Owns the handle of a key or a hash.
class OwnedHandle {
public:
    using Destroy = result_t (ISafeCryptoAPI::*)(Handle);

    OwnedHandle(const Environment& environment, Handle handle, Destroy destroy)
        : environment_(environment), handle_(handle), destroy_(destroy) {
        Check(handle != 0);
    }
    OwnedHandle(OwnedHandle&& other) noexcept
        : environment_(other.environment_),
          handle_(std::exchange(other.handle_, 0)),
          destroy_(other.destroy_) {}
    ~OwnedHandle() {
        if (handle_ == 0) return;
        const result_t result = (api().*destroy_)(handle_);
        if (Succeeded(result)) return;
        const tuva::trace::WriteHex32 code{Code(result)};
        if (destroy_ == &ISafeCryptoAPI::DestroyKey) {
            TUVA_TRACE(tracer(), 100)
                << OperationName("crypto_provider::CryptoKeyBaseImpl", "~CryptoKeyBaseImpl").text
                << "Failed to destroy key res=" << code;
        } else {
            TUVA_TRACE(tracer(), 100)
                << OperationName("crypto_provider::CryptoHashImpl", "~CryptoHashImpl").text
                << "Failed to destroy hash" << code;
        }
    }

    ISafeCryptoAPI& api() const { return *environment_.api; }
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }
    Handle get() const { return handle_; }

private:
    const Environment environment_;
    Handle handle_;
    const Destroy destroy_;
};

// Base class of the providers, with an open context of Windows cryptography.
class CryptoProviderBase {
protected:
    CryptoProviderBase(const Environment& environment, AlgId type) : environment_(environment), type_(type) {
        Check(api().OpenAlgorithmProvider(handle_));
    }
    ~CryptoProviderBase() {
        const result_t result = api().CloseAlgorithmProvider(handle_);
        TUVA_TRACE(tracer(), 600) << OperationName("crypto_provider::CryptoProviderBase", __func__).text
                                  << "Releasing provider: type = " << tuva::trace::hex
                                  << static_cast<std::uint32_t>(type_) << "; result = 0x" << Code(result);
    }

    ISafeCryptoAPI& api() const { return *environment_.api; }
    tuva::ITracer* tracer() const { return environment_.tracer.get(); }
    Handle handle() const { return handle_; }
    OwnedHandle OwnKey(Handle key) const { return {environment_, key, &ISafeCryptoAPI::DestroyKey}; }
    OwnedHandle OwnHash(Handle hash) const { return {environment_, hash, &ISafeCryptoAPI::DestroyHash}; }

    template <class Action>
    result_t Run(const char* operation, Action action) const noexcept {
        return RunOperation(tracer(), "crypto_provider::CryptoProviderBase", operation, action);
    }

private:
    const Environment environment_;
    const AlgId type_;
    Handle handle_ = 0;
};

// --- Random bytes and hashes --------------------------------------------------------------------------

class SecureRandomProvider final : public tuva::Implements<ISecureRandomProvider>, CryptoProviderBase {
public:
    SecureRandomProvider(const Environment& environment, randomAlgId type)
        : CryptoProviderBase(environment, ToAlgId(type)) {}

    result_t GenerateRandom(std::uint32_t length, ByteVector& bytes) override {
        return api().GenerateRandom(handle(), length, bytes);
    }
};

class CryptoHashImpl final : public tuva::Implements<ICryptoHash> {
public:
    explicit CryptoHashImpl(OwnedHandle hash) : hash_(std::move(hash)) {}

    result_t HashData(Bytes data) override { return hash_.api().HashData(hash_.get(), data, 0); }
    result_t GetHashValue(ByteVector& value) override { return hash_.api().GetHashValue(hash_.get(), value); }

private:
    const OwnedHandle hash_;
};

class CryptoHashProviderImpl final : public tuva::Implements<ICryptoHashProvider>, CryptoProviderBase {
public:
    CryptoHashProviderImpl(const Environment& environment, hashAlgId type)
        : CryptoProviderBase(environment, ToAlgId(type)), type_(type) {}

    result_t CreateCryptoHash(InterfacePtr<ICryptoHash>& hash) override {
        Handle created = 0;
        const result_t result =
            TraceFailure(tracer(), api().CreateHash(handle(), type_, 0, created), kCreateHash);
        if (Failed(result)) return result;
        return Run(__func__, [&] { hash = tuva::Make<CryptoHashImpl>(OwnHash(created)); });
    }

private:
    const hashAlgId type_;
};

// --- Symmetric keys -----------------------------------------------------------------------------------

class SymmetricKey final : public tuva::Implements<ISymmetricCryptoKey> {
public:
    SymmetricKey(OwnedHandle key, std::uint32_t padding) : key_(std::move(key)), padding_(padding) {}

    result_t Encrypt(Bytes data, ByteVector& out) override {
        return key_.api().EncryptStreamable(key_.get(), padding_, data, 0, out);
    }
    result_t Decrypt(Bytes data, ByteVector& out) override {
        return key_.api().DecryptStreamable(key_.get(), padding_, data, 0, out);
    }
    result_t Export(RepresentationMode, ByteVector&) override { return tuva::eNotImplemented; }

private:
    const OwnedHandle key_;
    const std::uint32_t padding_;
};

// Generates random AES-256 keys in CBC mode, each with a random initialization vector.
class SymmetricKeyProvider final : public tuva::Implements<ISymmetricKeysCryptoKeyProvider>,
                                   CryptoProviderBase {
public:
    SymmetricKeyProvider(const Environment& environment, symmetricKeyAlgId type,
                         InterfacePtr<ISecureRandomProvider> random)
        : CryptoProviderBase(environment, ToAlgId(type)), type_(type), random_(std::move(random)) {}

    result_t GenerateKey(std::uint32_t padding, InterfacePtr<ISymmetricCryptoKey>& key) override {
        std::optional<OwnedHandle> generated;
        const result_t result = TraceFailure(tracer(), GenerateKeyHandle(generated), kGenerateKeyHandle);
        if (Failed(result)) return result;
        return RunOperation(tracer(), kAesKeyFactory, "CreateCryptoKey", [&] {
            SetRandomVector(generated->get());
            key = tuva::Make<SymmetricKey>(std::move(*generated), padding);
        });
    }

private:
    result_t GenerateKeyHandle(std::optional<OwnedHandle>& key) {
        return RunOperation(tracer(), kAesKeyFactory, __func__, [&] {
            constexpr std::uint32_t kSeedSize = 32;
            ByteVector seed;
            const tuva::WipeAtEnd wipe(seed);
            Check(random_->GenerateRandom(kSeedSize, seed));
            Handle generated = 0;
            Check(api().GenerateSymmetricKeyFromData(handle(), type_, seed, 0, generated));
            key.emplace(OwnKey(generated));
            const auto mode = CipherMode::CBC;
            const Bytes modeBytes(reinterpret_cast<const std::uint8_t*>(&mode), sizeof(mode));
            return api().SetKeyParam(generated, KeyParam::CipherMode, modeBytes, 0);
        });
    }

    void SetRandomVector(Handle key) {
        ByteVector value;
        Check(api().GetKeyParam(key, KeyParam::BlockLength, value, 0));
        std::uint32_t blockBits = 0;
        Check(value.size() == sizeof(blockBits));
        std::memcpy(&blockBits, value.data(), sizeof(blockBits));
        Check(random_->GenerateRandom(blockBits / 8, value));
        Check(api().SetKeyParam(key, KeyParam::InitialisationVector, value, 0));
    }

    const symmetricKeyAlgId type_;
    const InterfacePtr<ISecureRandomProvider> random_;
};

// --- Asymmetric keys ----------------------------------------------------------------------------------

KeyBlobType ToBlobType(RepresentationMode mode) {
    switch (mode) {
        case RepresentationMode::Public:
            return KeyBlobType::Public;
        case RepresentationMode::Private:
            return KeyBlobType::Private;
        case RepresentationMode::Opaque:
            return KeyBlobType::Opaque;
    }
    throw tuva::InvalidArgumentException(u"Unknown representation of a key");
}

class AsymmetricKey final : public tuva::Implements<IAsymmetricCryptoKey> {
public:
    AsymmetricKey(OwnedHandle key, std::uint32_t padding) : key_(std::move(key)), padding_(padding) {}

    result_t Encrypt(Bytes data, ByteVector& out) override {
        return key_.api().EncryptBlockable(key_.get(), padding_, data, 0, out);
    }
    result_t Decrypt(Bytes data, ByteVector& out) override {
        return key_.api().DecryptBlockable(key_.get(), padding_, data, 0, out);
    }
    result_t Export(RepresentationMode mode, ByteVector& data) override {
        return RunOperation(key_.tracer(), "crypto_provider::CryptoKeyBaseImpl", __func__,
                            [&] { return key_.api().ExportKey(key_.get(), 0, ToBlobType(mode), 0, data); });
    }

private:
    const OwnedHandle key_;
    const std::uint32_t padding_;
};

class AsymmetricKeyProvider final : public tuva::Implements<IAsymmetricKeysCryptoKeyProvider>,
                                    CryptoProviderBase {
public:
    AsymmetricKeyProvider(const Environment& environment, asymmetricKeyAlgId type)
        : CryptoProviderBase(environment, ToAlgId(type)), type_(type) {}

    result_t GenerateKey(std::uint32_t padding, InterfacePtr<IAsymmetricCryptoKey>& key) override {
        Handle generated = 0;
        const result_t result =
            TraceFailure(tracer(), api().GenerateKeyPair(handle(), type_, 0, generated), kGenerateKeyHandle);
        return Failed(result) ? result : CreateCryptoKey(generated, padding, key);
    }
    result_t ImportKey(Bytes data, std::uint32_t padding, RepresentationMode mode,
                       InterfacePtr<IAsymmetricCryptoKey>& key) override {
        return Run(__func__, [&] {
            Handle imported = 0;
            const result_t result = TraceFailure(
                tracer(), api().ImportKey(handle(), data, ToAlgId(type_), ToBlobType(mode), 0, imported),
                kImportKeyPairData);
            return Failed(result) ? result : CreateCryptoKey(imported, padding, key);
        });
    }

private:
    result_t CreateCryptoKey(Handle pair, std::uint32_t padding, InterfacePtr<IAsymmetricCryptoKey>& key) {
        return RunOperation(tracer(), kRsaKeyFactory, __func__,
                            [&] { key = tuva::Make<AsymmetricKey>(OwnKey(pair), padding); });
    }

    const asymmetricKeyAlgId type_;
};

// --- The factory --------------------------------------------------------------------------------------

// Creates one provider for each algorithm, when it is first requested.
template <class Interface, class Type>
class ProviderCache {
public:
    template <class Make>
    InterfacePtr<Interface> Get(Type type, Make make) {
        std::scoped_lock lock(mutex_);
        const auto known = providers_.find(type);
        return known != providers_.end() ? known->second : providers_.emplace(type, make()).first->second;
    }

private:
    std::mutex mutex_;
    std::map<Type, InterfacePtr<Interface>> providers_;
};

class CryptoProviderFactoryImpl final : public tuva::Implements<ICryptoProviderFactory> {
public:
    explicit CryptoProviderFactoryImpl(tuva::IServiceLocator& locator)
        : environment_{tuva::Get<ISafeCryptoAPI>(locator),
                       tuva::MakeComponentTracer(locator, "crypto_provider")} {}

    result_t CreateSymmetricKeysCryptoKeyProvider(
        symmetricKeyAlgId type, InterfacePtr<ISymmetricKeysCryptoKeyProvider>& provider) override {
        return Run(__func__, [&] {
            provider = symmetric_.Get(type, [&] {
                InterfacePtr<ISecureRandomProvider> random;
                Check(CreateSecureRandomProvider(randomAlgId::SecureRandom, random));
                return tuva::Make<SymmetricKeyProvider>(environment_, type, std::move(random));
            });
        });
    }
    result_t CreateAsymmetricKeysCryptoKeyProvider(
        asymmetricKeyAlgId type, InterfacePtr<IAsymmetricKeysCryptoKeyProvider>& provider) override {
        return Run(__func__, [&] { provider = Find<AsymmetricKeyProvider>(asymmetric_, type); });
    }
    result_t CreateCryptoHashProvider(hashAlgId type, InterfacePtr<ICryptoHashProvider>& provider) override {
        return Run(__func__, [&] { provider = Find<CryptoHashProviderImpl>(hashes_, type); });
    }
    result_t CreateSecureRandomProvider(randomAlgId type,
                                        InterfacePtr<ISecureRandomProvider>& provider) override {
        return Run(__func__, [&] { provider = Find<SecureRandomProvider>(random_, type); });
    }

private:
    template <class Provider, class Interface, class Type>
    InterfacePtr<Interface> Find(ProviderCache<Interface, Type>& cache, Type type) {
        return cache.Get(type, [&] { return tuva::Make<Provider>(environment_, type); });
    }
    template <class Action>
    result_t Run(const char* operation, Action action) const noexcept {
        return RunOperation(environment_.tracer.get(), "crypto_provider::CryptoProviderFactoryImpl",
                            operation, action);
    }

    const Environment environment_;
    ProviderCache<ISymmetricKeysCryptoKeyProvider, symmetricKeyAlgId> symmetric_;
    ProviderCache<IAsymmetricKeysCryptoKeyProvider, asymmetricKeyAlgId> asymmetric_;
    ProviderCache<ICryptoHashProvider, hashAlgId> hashes_;
    ProviderCache<ISecureRandomProvider, randomAlgId> random_;
};

}  // namespace

InterfacePtr<ICryptoProviderFactory> MakeCryptoProviderFactory(tuva::IServiceLocator& locator) {
    return tuva::Make<CryptoProviderFactoryImpl>(locator);
}

}  // namespace huxwend_common::crypto_provider
