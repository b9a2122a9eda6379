// Fixture with an ISafeCryptoAPI, and a key and ciphertexts that another library created.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "bl/crypto/crypto_api.h"
#include "tuva/hex.h"
#include "tuva/testing.h"
#include "winapi/machine.h"

namespace huxwend_common::crypto_provider {

// Copies the characters as bytes without a terminating zero, so Text("abc") yields 3 bytes.
inline ByteVector Text(std::string_view text) {
    return {text.begin(), text.end()};
}

// Hex text with two digits for each byte, so it must be decoded before it can be imported.
constexpr std::u16string_view kRsaKey =
    u"525341320004000003000000800000004000000040000000010001d1a56d7362c86e43d640eb094cbd02e920001ceef207"
    "92d1c3344ecc5a1b4e1a17f8f0305cd494c010d72dacdc7e3fc8274f603487ba36833b094f0b437c2aeededb3ed9fcd094"
    "9d9e27ada0f3110249c0f5ead6d3cbec82eec68651339d207db8feae9e4a52420a988a18f3fb8be331dfd0990febd12b81"
    "e7d8cf1ab312c871ea9672e4743ecc1500e71224af8eda2ea56fecc727fa3dea18cd29da2f51a5a463cabf992d6232b9f9"
    "b4af627d3f0ec013d0974b0a5d6eef274f962d1e446ecfe4c82d61e6e1b40dbd939d4b9daaedb31aa86fef0ffee2999971"
    "0faa716518d0aa60d870e052e26037b377838b1246110d4a1ec61425fb8d298cecb6de6124bf";
constexpr std::string_view kMessage = "attack at dawn";
constexpr std::u16string_view kPkcs1Cipher =
    u"133ca656624f52a26fe7b0ed3b580644be90d1d0e7d229c6912a4c8d19ad91ae2953ec6853349bafa2d42ec95b35f623fd"
    "111f473afcdd1a3f1c5007352a31238a6fc919f9c93b13d2bdd3f5391686a9c72fcef820fbd4ba56277d515740b573239a"
    "0250aefc9220874725d7722022468307ab9d308ed1ee4d868c09baad85cc";
constexpr std::u16string_view kOaepCipher =
    u"96c3f43fefc4e17a83f8179a9d08ce4083f7356c7078e84c3a0b7dc473e7b62b95685fe11c21cb2388ea60516b0bcae9be"
    "7a24d4b8d6247c6aa0852913091fdace952eda8cee083677195849844d8401fbd90cdf043f9dd0266f9c145ec17404a380"
    "33902cb77640d9cf5f26dd6ef56d0960eb9d83c500e43975b1bbdd6c31e4";

// The members are built before the constructor's body runs and destroyed in reverse order, so the
// machine exists before the other objects and outlives them.
struct CryptoFixture : testing::Test {
    CryptoFixture() {
        // The order matters: the tracer is registered before the API is made from the same
        // locator, and the API is registered last so that a provider factory made later can find
        // it. Without the API in the locator, creating that factory fails.
        locator->Add<tuva::ITracer>(tracer);
        api = MakeSafeCryptoAPI(*locator);
        locator->Add(api);
    }

    // Must stay the first member, since the objects below may still call Windows functions while
    // they are being destroyed.
    winapi::Machine machine;
    tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer = tuva::Make<tuva::testing::RecordingTracer>();
    tuva::InterfacePtr<tuva::testing::Locator> locator = tuva::Make<tuva::testing::Locator>();
    tuva::InterfacePtr<ISafeCryptoAPI> api;
};

}  // namespace huxwend_common::crypto_provider
