/*
 * Checks the certificate stores, chain building and hashing of an emulated machine through Windows
 * API calls. A test constructs a Machine first, shapes it through its registry, clock, trusted
 * roots or revocation states, and compares the results and GetLastError with fixed expectations.
 * The chain tests share a fixture that keeps a memory store, the server certificate's bytes and
 * the chain built last, so a test can change one of them and verify again.
 */
#include "winapi/certificates.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "winapi/base.h"
#include "winapi/crypto.h"
#include "winapi/machine.h"
#include "winapi/machine/certificates.h"
#include "winapi/machine/clock.h"
#include "winapi/machine/registry.h"

namespace winapi {
namespace {

using Names = std::vector<std::u16string>;

// Gets the vector through the last argument and returns FALSE once it holds two names, which ends
// the enumeration. Because the test passes one vector to both calls, names from the first call
// count towards the limit in the second.
BOOL Collect(const void* store, DWORD, void*, void*, void* names) {
    static_cast<Names*>(names)->emplace_back(static_cast<const WCHAR*>(store));
    return static_cast<Names*>(names)->size() < 2;
}

TEST(CertificateStoresTest, ListsTheStoresOfALocationUntilTheCallbackStops) {
    Machine machine;
    // The registry key alone makes the enterprise store exist.
    machine.registry().Create(u"HKLM\\SOFTWARE\\Microsoft\\EnterpriseCertificates\\Root");
    Names names;
    EXPECT_TRUE(CertEnumSystemStore(CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE, nullptr, &names, &Collect));
    // "Root" is already in the vector, so "MY" is the second name; the callback then returns
    // FALSE, and the enumeration passes that on as its own result.
    EXPECT_FALSE(CertEnumSystemStore(CERT_SYSTEM_STORE_LOCAL_MACHINE, nullptr, &names, &Collect));
    EXPECT_EQ(names, (Names{u"Root", u"MY"}));
}

TEST(CertificateStoresTest, ReturnsTheLocalizedNameOfAStore) {
    Machine machine;
    machine.registry().Create(u"HKLM\\SOFTWARE\\Microsoft\\SystemCertificates\\Plain");
    const auto open = [](const WCHAR* name) {
        return CertOpenStore(CERT_STORE_PROV_SYSTEM_W, 0, 0, CERT_SYSTEM_STORE_LOCAL_MACHINE, name);
    };
    const HCERTSTORE named = open(u"MY"), plain = open(u"Plain");
    DWORD size = 0;
    // A null buffer asks only for the size, which is in bytes and includes the terminator:
    // "Personal" needs 9 characters, so 18 bytes. That is why the expected string below ends in a
    // zero character.
    EXPECT_TRUE(CertGetStoreProperty(named, CERT_STORE_LOCALIZED_NAME_PROP_ID, nullptr, &size));
    std::u16string name(size / sizeof(WCHAR), u'?');
    EXPECT_TRUE(CertGetStoreProperty(named, CERT_STORE_LOCALIZED_NAME_PROP_ID, name.data(), &size));
    EXPECT_EQ(name, std::u16string(u"Personal") + u'\0');
    // "Plain" opens because its key exists, but a store without a localized name has to report
    // that instead of falling back to its plain name.
    EXPECT_FALSE(CertGetStoreProperty(plain, CERT_STORE_LOCALIZED_NAME_PROP_ID, nullptr, &size));
    EXPECT_EQ(GetLastError(), CRYPT_E_NOT_FOUND);
    EXPECT_EQ(open(u"Missing"), HCERTSTORE{});
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    CertCloseStore(named, 0);
    CertCloseStore(plain, 0);
    EXPECT_TRUE(machine.OpenHandles().empty());
}

// Certificates with elliptic-curve keys, valid from 2020; that of "vpn.example" until 2040.
constexpr char16_t kRoot[] =
    u"308201213081c8a003020102020101300a06082a8648ce3d040302300f310d300b06035504030c04526f6f743020170d3230"
    u"303130313030303030305a180f32303630303130313030303030305a300f310d300b06035504030c04526f6f743059301306"
    u"072a8648ce3d020106082a8648ce3d030107034200041753fc1cb707a831555f895c3bf4d3cbd3c03b6456aa417a35ac4070"
    u"c0bfbe091071f286079419b62a680888d99ba4719622ebcaff911c787ce8788e8a91b81da3133011300f0603551d130101ff"
    u"040530030101ff300a06082a8648ce3d0403020348003045022100af586d5e2752acbe9930d67fd9d0710a96900a797284df"
    u"0aa9f0ed14ff9e7d8b02203b0654400cdff0088cbc4ff41f8f2a82362424453dea287f7c1307a7c01959eb";
constexpr char16_t kIssuer[] =
    u"308201243081caa003020102020102300a06082a8648ce3d040302300f310d300b06035504030c04526f6f743020170d3230"
    u"303130313030303030305a180f32303630303130313030303030305a3011310f300d06035504030c06497373756572305930"
    u"1306072a8648ce3d020106082a8648ce3d030107034200042fe9ce85e1f4bf79d2ed6561957dc3c6ed5dbd781d7af477dc62"
    u"b37ac7e083a874fd7e4d0c1fb12200ad906fac5c20ac421414644295bd5939eb393945a77bafa3133011300f0603551d1301"
    u"01ff040530030101ff300a06082a8648ce3d0403020349003046022100fd26654a903336fb6706806d1fda516d77ac9e80ca"
    u"77a7098bbef730c4125425022100e1f881da425a8283e1a1f181a0b3f3c0ef682354340701290b5563175df831a2";
constexpr char16_t kServer[] =
    u"3082013e3081e6a003020102020103300a06082a8648ce3d0403023011310f300d06035504030c06497373756572301e170d"
    u"3230303130313030303030305a170d3430303130313030303030305a3011310f300d06035504030c06536572766572305930"
    u"1306072a8648ce3d020106082a8648ce3d0301070342000430e9a4b14ee46b8ef9b3c00a7ed85cd519f7c578ffeab1ffb60b"
    u"3c41a4b2d7b5b681f9e13bccb08c61f75ebbdefbf667419aa6c9f4a859b39fea5811b69393f8a32f302d30130603551d2504"
    u"0c300a06082b0601050507030130160603551d11040f300d820b76706e2e6578616d706c65300a06082a8648ce3d04030203"
    u"470030440220503e1ed65a2366b78ee948a4e25ca421329af5d054759631f6a64161556e6e5f0220336a17d41492275c5137"
    u"b120d45bbb2f37e77f0077329d45f1eb26896dd1864b";

// Members are initialized in the order of their declaration, so the machine exists before the
// store is opened, and it outlives the destructor body that closes the store.
struct ChainTest : testing::Test {
    static std::vector<BYTE> Bytes(const WCHAR* hex) {
        // An upper bound: the longest string here has 644 digits, so 322 bytes. The call replaces
        // size with the number of bytes written, and the vector is cut to that.
        DWORD size = 1000;
        std::vector<BYTE> bytes(size);
        CryptStringToBinaryW(hex, 0, CRYPT_STRING_HEX, bytes.data(), &size, nullptr, nullptr);
        bytes.resize(size);
        return bytes;
    }
    ~ChainTest() override {
        CertFreeCertificateChain(chain);
        CertCloseStore(store, 0);
    }
    BOOL Add(const std::vector<BYTE>& encoded) {
        return CertAddEncodedCertificateToStore(store, X509_ASN_ENCODING, encoded.data(),
                                                static_cast<DWORD>(encoded.size()), 4, nullptr);
    }
    // Builds a chain for the current server bytes and returns the error that the SSL policy finds
    // in it. The chain stays in the fixture for Link and IsSignedBy until the next call frees it.
    DWORD Verify(DWORD flags = CERT_CHAIN_REVOCATION_CHECK_CHAIN, const WCHAR* name = u"vpn.example",
                 const char* usage = "1.3.6.1.5.5.7.3.1") {
        const auto* const context =
            CertCreateCertificateContext(X509_ASN_ENCODING, server.data(), static_cast<DWORD>(server.size()));
        const CERT_CHAIN_PARA wanted{sizeof wanted, {0, {1, &usage}}};
        CertFreeCertificateChain(chain);
        // Succeeds for untrusted chains too: building a chain and judging it are separate steps,
        // and the judgement comes from the policy call below.
        EXPECT_TRUE(CertGetCertificateChain(1, context, nullptr, store, &wanted, flags, nullptr, &chain));
        // Tests still read element 0 through Link after this, so the chain must keep its own hold
        // on the certificate.
        CertFreeCertificateContext(context);
        const SSL_EXTRA_CERT_CHAIN_POLICY_PARA ssl{sizeof ssl, 2, 0, name};
        const CERT_CHAIN_POLICY_PARA policy{sizeof policy, 0, &ssl};
        // The error starts as 1, so a policy call that forgets to write it can't pass for success.
        CERT_CHAIN_POLICY_STATUS status{sizeof status, 1};
        EXPECT_TRUE(CertVerifyCertificateChainPolicy(CERT_CHAIN_POLICY_SSL, chain, &policy, &status));
        return status.dwError;
    }
    // Index 0 is the server certificate, and higher indexes lead towards the root. The pointer is
    // valid only until the next Verify.
    const CERT_CONTEXT* Link(int index) { return chain->rgpChain[0]->rgpElement[index]->pCertContext; }
    BOOL IsSignedBy(int subject, int issuer) {
        return CryptVerifyCertificateSignatureEx(0, X509_ASN_ENCODING, 2, Link(subject), 2, Link(issuer), 0,
                                                 nullptr);
    }

    Machine machine;
    std::vector<BYTE> server = Bytes(kServer);
    const HCERTSTORE store = CertOpenStore(CERT_STORE_PROV_MEMORY, 0, 0, 0x2000, nullptr);
    const CERT_CHAIN_CONTEXT* chain = nullptr;
};

TEST_F(ChainTest, TrustsOnlyValidChainsToARootOfTheMachine) {
    // The store is still empty, so the chain can't get from the server certificate to a root.
    EXPECT_EQ(Verify(), CERT_E_UNTRUSTEDROOT);
    EXPECT_TRUE(Add(Bytes(kIssuer)) && Add(Bytes(kRoot)));
    EXPECT_EQ(Verify(), CERT_E_UNTRUSTEDROOT);  // a root in the store isn't trusted
    AddRootCertificate(Bytes(kRoot));
    EXPECT_EQ(Verify(), 0);
    // Has to stop the test on failure, because the lines below index elements 0 to 2.
    ASSERT_EQ(chain->rgpChain[0]->cElement, 3);
    EXPECT_STREQ(Link(1)->pCertInfo->SubjectPublicKeyInfo.Algorithm.pszObjId, "1.2.840.10045.2.1");
    EXPECT_TRUE(IsSignedBy(0, 1));
    // The root signed the issuer, not the server certificate, so skipping the link between them
    // must fail.
    EXPECT_FALSE(IsSignedBy(0, 2));
    EXPECT_EQ(GetLastError(), NTE_BAD_SIGNATURE);

    // From here on each call spoils one more condition. Flags of 0 leave out the revocation check.
    EXPECT_EQ(Verify(0, u"other.example"), CERT_E_CN_NO_MATCH);
    EXPECT_EQ(Verify(0, u"vpn.example", "1.3.6.1.5.5.7.3.3"), CERT_E_WRONG_USAGE);
    // The server certificate ends in 2040, so this date lies past it.
    machine.clock().SetTime(SYSTEMTIME{.wYear = 2041, .wMonth = 1, .wDay = 1});
    EXPECT_EQ(Verify(), CERT_E_EXPIRED);
    // Changes one bit at the end of the certificate, where its signature lies, so it can still be
    // parsed. The clock still says 2041, which shows that a bad signature is reported before
    // expiry.
    server.back() ^= 1;
    EXPECT_EQ(Verify(), TRUST_E_CERT_SIGNATURE);
}

TEST_F(ChainTest, ReportsTheRevocationStateOfALink) {
    AddRootCertificate(Bytes(kRoot));
    Add(Bytes(kIssuer));
    // Holds the state, the result of a full check and the result of a check that may use only
    // cached answers. A cached answer helps only the latter: OfflineButCached gives an error first
    // and then 0.
    const std::tuple<Revocation, DWORD, DWORD> cases[] = {
        {Revocation::Revoked, CRYPT_E_REVOKED, CRYPT_E_REVOKED},
        {Revocation::Offline, CRYPT_E_REVOCATION_OFFLINE, CRYPT_E_REVOCATION_OFFLINE},
        {Revocation::OfflineButCached, CRYPT_E_REVOCATION_OFFLINE, 0},
    };
    for (const auto& [state, asked, cached] : cases) {
        SetRevocation(Bytes(kIssuer), state);
        EXPECT_EQ(Verify(), asked);
        EXPECT_EQ(Verify(CERT_CHAIN_REVOCATION_CHECK_CACHE_ONLY), cached);
        // Without a revocation flag even a revoked issuer goes unnoticed.
        EXPECT_EQ(Verify(0), 0);
    }
}

TEST_F(ChainTest, RejectsIncompleteCertificatesAndHashesBytes) {
    // With its last byte gone, the certificate is shorter than its own encoded length says.
    server.pop_back();
    EXPECT_FALSE(Add(server));
    EXPECT_EQ(GetLastError(), CRYPT_E_ASN1_BADTAG);

    const BYTE abc[] = {'a', 'b', 'c'};
    std::vector<BYTE> hash(20);
    // One byte less than a SHA-1 hash needs. The failing call must write the needed 20 back,
    // because the second call passes size on unchanged.
    DWORD size = 19;
    EXPECT_FALSE(CryptHashCertificate(0, CALG_SHA1, 1, abc, 3, hash.data(), &size));
    EXPECT_EQ(GetLastError(), ERROR_MORE_DATA);
    EXPECT_TRUE(CryptHashCertificate(0, CALG_SHA1, 1, abc, 3, hash.data(), &size));
    EXPECT_EQ(hash, Bytes(u"a9993e364706816aba3e25717850c26c9cd0d89d"));
}

}  // namespace
}  // namespace winapi
