/*
 * Checks that the package finds an object factory for each of the two crypto classes and that this
 * creates an object with the requested interface. The created object is released when the lambda
 * returns.
 */
#include "bl/core/object_factory.h"
#include "bl/crypto/crypto_provider.h"
#include "crypto_fixture.h"

namespace bl::crypto {

extern const product_platform::Package kPackage;

namespace {

using namespace huxwend_common::crypto_provider;

TEST_F(CryptoFixture, CreatesTheCryptoObjectsByClassId) {
    const product_platform::Package* const packages[] = {&kPackage};
    const auto create = [&](tuva::ClassId clsid, tuva::InterfaceId iid) {
        tuva::InterfacePtr<tuva::IObjectFactory> factory;
        tuva::InterfacePtr<tuva::IObject> object;
        EXPECT_EQ(product_platform::GetObjectFactory(packages, clsid, factory.Put()), tuva::sOk);
        return factory->CreateInstance(locator.get(), iid, object.PutVoid());
    };
    EXPECT_EQ(create(kSafeCryptoAPIClass, ISafeCryptoAPI::kIid), tuva::sOk);
    EXPECT_EQ(create(kCryptoProviderFactoryClass, ICryptoProviderFactory::kIid), tuva::sOk);
    // The provider factory takes the API from the locator, so without it creation must report an
    // error code.
    locator->Remove(ISafeCryptoAPI::kIid);
    EXPECT_TRUE(Failed(create(kCryptoProviderFactoryClass, ICryptoProviderFactory::kIid)));
}

}  // namespace
}  // namespace bl::crypto
