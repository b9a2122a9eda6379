/*
 * Implements certificate stores, certificate contexts and chain checks on top of OpenSSL. Stores
 * live behind handles and are either backed by a registry key or filled in memory; contexts and
 * chains are plain pointers to larger objects, which their free functions delete.
 * CertGetCertificateChain verifies a certificate against the machine's roots, with a store's
 * certificates as possible links, and gathers the faults as status bits.
 * CertVerifyCertificateChainPolicy then reduces those bits and the server's name to one error.
 * Roots and revocation states are shared per machine and guarded by one mutex.
 */
#include "winapi/certificates.h"

#include <openssl/sha.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <stdexcept>
#include <utility>

#include "kernel.h"
#include "winapi/crypto.h"
#include "winapi/machine/certificates.h"

namespace winapi {
namespace {

constexpr DWORD kLocationMask = 0x00FF0000;

using X509Ptr = std::shared_ptr<X509>;

// Returns null unless the bytes are exactly one certificate.
X509Ptr Decode(std::span<const BYTE> encoded) {
    // d2i_X509 moves this pointer past what it parsed, so trailing bytes leave it short of the
    // end. If parsing fails, decoded is null and both branches give null.
    const BYTE* end = encoded.data();
    const X509Ptr decoded(d2i_X509(nullptr, &end, static_cast<long>(encoded.size())), &X509_free);
    return end == encoded.data() + encoded.size() ? decoded : nullptr;
}

struct CertificateStore final : Object {
    explicit CertificateStore(std::u16string key) : path(std::move(key)) {}
    std::string Describe() const override { return "Certificate store " + ToUtf8(path); }
    const std::u16string path;  // registry key; empty for stores in memory
    std::vector<X509Ptr> certificates;
};

// Looks at the location bits alone and ignores other flags. An empty result marks a location that
// isn't supported, which callers must refuse before they build a path from it.
std::u16string_view KeyOf(DWORD flags) {
    switch (flags & kLocationMask) {
        case CERT_SYSTEM_STORE_LOCAL_MACHINE:
            return u"HKLM\\SOFTWARE\\Microsoft\\SystemCertificates";
        case CERT_SYSTEM_STORE_CURRENT_USER_GROUP_POLICY:
            return u"HKCU\\SOFTWARE\\Policies\\Microsoft\\SystemCertificates";
        case CERT_SYSTEM_STORE_LOCAL_MACHINE_ENTERPRISE:
            return u"HKLM\\SOFTWARE\\Microsoft\\EnterpriseCertificates";
        default:
            return {};
    }
}

}  // namespace

BOOL CertEnumSystemStore(DWORD flags, void*, void* argument, CertSystemStoreCallback* callback) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const std::u16string_view key = KeyOf(flags);
    if (key.empty()) return Fail(ERROR_INVALID_PARAMETER);
    for (const std::u16string& name : Parts().registry.Children(key))
        if (!callback(name.c_str(), flags, nullptr, nullptr, argument)) return FALSE;
    return TRUE;
}

HCERTSTORE CertOpenStore(std::uintptr_t provider, DWORD, std::uintptr_t, DWORD flags, const void* parameter) {
    const std::u16string_view name = View(static_cast<const WCHAR*>(parameter));
    if (const DWORD error = Enter(__func__, name)) return Fail<HCERTSTORE>(error);
    if (provider == CERT_STORE_PROV_MEMORY)
        return Parts().handles.Add<HCERTSTORE>(std::make_shared<CertificateStore>(u""), 0, __func__);
    const std::u16string_view key = KeyOf(flags);
    if (provider != CERT_STORE_PROV_SYSTEM_W || key.empty() || name.empty())
        return Fail<HCERTSTORE>(ERROR_INVALID_PARAMETER);
    // For the local machine and the name Root this gives
    // HKLM\SOFTWARE\Microsoft\SystemCertificates\Root. A missing key is an error; opening doesn't
    // create it.
    auto store = std::make_shared<CertificateStore>(std::u16string(key) + u"\\" + std::u16string(name));
    if (!Parts().registry.Exists(store->path)) return Fail<HCERTSTORE>(ERROR_FILE_NOT_FOUND);
    return Parts().handles.Add<HCERTSTORE>(std::move(store), 0, __func__);
}

BOOL CertCloseStore(HCERTSTORE store, DWORD) {
    if (const DWORD error = EnterClosing(__func__)) return Fail(error);
    return CloseAs<CertificateStore>(store);
}

BOOL CertGetStoreProperty(HCERTSTORE handle, DWORD property, void* data, DWORD* size) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto store = Parts().handles.Find<CertificateStore>(handle);
    if (!store) return Fail(ERROR_INVALID_HANDLE);
    const auto name = Parts().registry.GetText(store->path, u"LocalizedName");
    if (property != CERT_STORE_LOCALIZED_NAME_PROP_ID || !name) return Fail(CRYPT_E_NOT_FOUND);
    return AnswerData(name->c_str(), (name->size() + 1) * sizeof(WCHAR), data, size);
}

// --- Certificates -------------------------------------------------------------------------------------

namespace {

// The context that callers see is the base, and its pointers lead into this object's own members.
// They stay valid until the object is deleted.
struct Certificate final : CERT_CONTEXT {
    // The members' order matters: encoded is sized from x509, so x509 has to be declared first.
    // The first i2d_X509 call just returns the length; the one in the body writes the bytes and
    // advances its pointer, hence the separate variable.
    explicit Certificate(X509Ptr decoded) : x509(std::move(decoded)), encoded(i2d_X509(x509.get(), nullptr)) {
        BYTE* at = encoded.data();
        i2d_X509(x509.get(), &at);
        ASN1_OBJECT* algorithm = nullptr;
        X509_PUBKEY_get0_param(&algorithm, nullptr, nullptr, nullptr, X509_get_X509_PUBKEY(x509.get()));
        // The last argument asks for the dotted form instead of a name, such as
        // 1.2.840.113549.1.1.1 for RSA.
        OBJ_obj2txt(keyAlgorithm, sizeof keyAlgorithm, algorithm, true);
        *static_cast<CERT_CONTEXT*>(this) = {encoded.data(), static_cast<DWORD>(encoded.size()), &info};
    }
    // A copied base would still point into the original's buffers.
    Certificate(const Certificate&) = delete;

    const X509Ptr x509;
    std::vector<BYTE> encoded;
    char keyAlgorithm[80] = {};
    const CERT_INFO info{{{keyAlgorithm}}};
};

// Works just for contexts that are the base of a Certificate. A void pointer has to go through
// CERT_CONTEXT first, because that is the type callers hold.
X509* X509Of(const void* context) {
    return static_cast<const Certificate*>(static_cast<const CERT_CONTEXT*>(context))->x509.get();
}

}  // namespace

const CERT_CONTEXT* CertCreateCertificateContext(DWORD, const BYTE* encoded, DWORD size) {
    if (const DWORD error = Enter(__func__)) return Fail<const CERT_CONTEXT*>(error);
    X509Ptr decoded = Decode({encoded, size});
    return decoded ? new Certificate(std::move(decoded)) : Fail<const CERT_CONTEXT*>(CRYPT_E_ASN1_BADTAG);
}

// Frees even if the call is refused, since the result of EnterClosing isn't used. The cast is
// needed to run the full destructor, and null is harmless to delete.
BOOL CertFreeCertificateContext(const CERT_CONTEXT* certificate) {
    EnterClosing(__func__);
    delete static_cast<const Certificate*>(certificate);
    return TRUE;
}

BOOL CertAddEncodedCertificateToStore(HCERTSTORE handle, DWORD, const BYTE* encoded, DWORD size, DWORD,
                                      const CERT_CONTEXT** added) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto store = Parts().handles.Find<CertificateStore>(handle);
    if (!store) return Fail(ERROR_INVALID_HANDLE);
    // Stores with a registry path can't be added to; the empty path marks those in memory.
    if (!store->path.empty()) return Fail(ERROR_NOT_SUPPORTED);
    const X509Ptr decoded = Decode({encoded, size});
    if (!decoded) return Fail(CRYPT_E_ASN1_BADTAG);
    store->certificates.push_back(decoded);
    // The new context shares the X509 with the store but has its own encoding, so either may go
    // first. The caller has to free it.
    if (added) *added = new Certificate(decoded);
    return TRUE;
}

BOOL CryptHashCertificate(std::uintptr_t, DWORD algorithm, DWORD, const BYTE* encoded, DWORD size, BYTE* hash,
                          DWORD* hashSize) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (algorithm != 0 && algorithm != CALG_SHA1) return Fail(NTE_BAD_ALGID);
    BYTE digest[SHA_DIGEST_LENGTH];
    return AnswerData(SHA1(encoded, size, digest), sizeof digest, hash, hashSize);
}

BOOL CryptVerifyCertificateSignatureEx(std::uintptr_t, DWORD, DWORD subjectType, const void* subject,
                                       DWORD issuerType, const void* issuer, DWORD, void*) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (subjectType != CRYPT_VERIFY_CERT_SIGN_SUBJECT_CERT ||
        issuerType != CRYPT_VERIFY_CERT_SIGN_ISSUER_CERT)
        return Fail(ERROR_NOT_SUPPORTED);
    // Compares the signature with the issuer's key and nothing else: names, dates and usages don't
    // matter here. X509_verify can also return a negative number on errors, hence the test for 1.
    return X509_verify(X509Of(subject), X509_get0_pubkey(X509Of(issuer))) == 1 ? TRUE
                                                                               : Fail(NTE_BAD_SIGNATURE);
}

// --- Chains -------------------------------------------------------------------------------------------

namespace {

struct Trust {
    std::mutex mutex;
    std::vector<X509Ptr> roots;
    std::map<std::vector<BYTE>, Revocation> revocation;  // all others are good
};

std::shared_ptr<Trust> MachineTrust() {
    static PerMachine<std::shared_ptr<Trust>> trust;
    return trust.Get([] { return std::make_shared<Trust>(); });
}

// Deques keep the records in place, because they point to each other.
struct Chain final : CERT_CHAIN_CONTEXT {
    // Announces exactly one simple chain. The address of first is taken before first is
    // initialized, which is fine as nothing reads through it yet.
    Chain() : CERT_CHAIN_CONTEXT{{0}, 1, &first} {}

    void Add(X509* certificate) {
        // The X509Ptr below gives up one reference when it dies, so one must be taken here for a
        // certificate that others own too.
        X509_up_ref(certificate);
        elements.push_back({&certificates.emplace_back(X509Ptr(certificate, &X509_free))});
        addresses.push_back(&elements.back());
        // Growing the vector may move its array, so the pointer and the count are set again after
        // each addition.
        simple = {static_cast<DWORD>(addresses.size()), addresses.data()};
    }

    std::deque<Certificate> certificates;
    std::deque<CERT_CHAIN_ELEMENT> elements;
    std::vector<const CERT_CHAIN_ELEMENT*> addresses;
    CERT_SIMPLE_CHAIN simple{};
    const CERT_SIMPLE_CHAIN* const first = &simple;
};

// Lets the verification continue, so that it finds all faults.
int NoteFault(int good, X509_STORE_CTX* verification) {
    if (good) return 1;
    DWORD& status = *static_cast<DWORD*>(X509_STORE_CTX_get_app_data(verification));
    switch (X509_STORE_CTX_get_error(verification)) {
        case X509_V_ERR_CERT_NOT_YET_VALID:
        case X509_V_ERR_CERT_HAS_EXPIRED:
            return status |= CERT_TRUST_IS_NOT_TIME_VALID, 1;
        case X509_V_ERR_CERT_SIGNATURE_FAILURE:
            return status |= CERT_TRUST_IS_NOT_SIGNATURE_VALID, 1;
        // Whatever isn't about dates or signatures, such as a missing issuer, counts as an
        // untrusted root.
        default:
            return status |= CERT_TRUST_IS_UNTRUSTED_ROOT, 1;
    }
}

void Build(X509* certificate, std::span<const X509Ptr> others, std::span<const X509Ptr> roots,
           std::uint64_t time, Chain& chain) {
    // Windows counts 100 ns ticks from 1601 and OpenSSL seconds from 1970. For 134120772000000000
    // ticks, 13412077200 - 11644473600 gives 1767603600, which is 2026-01-05 09:00 UTC.
    constexpr std::int64_t kTicksPerSecond = 10'000'000, kSecondsBefore1970 = 11'644'473'600;
    const std::shared_ptr<X509_STORE> trusted(X509_STORE_new(), &X509_STORE_free);
    for (const X509Ptr& root : roots) X509_STORE_add_cert(trusted.get(), root.get());
    // sk_X509_free releases the list but not its certificates, which still belong to others.
    const std::shared_ptr<STACK_OF(X509)> untrusted(sk_X509_new_null(),
                                                    [](auto* list) { sk_X509_free(list); });
    for (const X509Ptr& other : others) sk_X509_push(untrusted.get(), other.get());

    const std::shared_ptr<X509_STORE_CTX> verification(X509_STORE_CTX_new(), &X509_STORE_CTX_free);
    DWORD& status = chain.TrustStatus.dwErrorStatus;
    // Initializing resets the context, so the time, the status pointer and the callback have to be
    // set after it.
    X509_STORE_CTX_init(verification.get(), trusted.get(), certificate, untrusted.get());
    X509_STORE_CTX_set_time(verification.get(), 0,
                            static_cast<std::int64_t>(time / kTicksPerSecond) - kSecondsBefore1970);
    X509_STORE_CTX_set_app_data(verification.get(), &status);
    X509_STORE_CTX_set_verify_cb(verification.get(), &NoteFault);
    // NoteFault lets faults pass, so another result means that the verification itself couldn't be
    // completed.
    if (X509_verify_cert(verification.get()) != 1) status |= CERT_TRUST_IS_UNTRUSTED_ROOT;

    // The certificate is added by hand so that the chain has a first element even if OpenSSL built
    // none; CertVerifyCertificateChainPolicy depends on that. The loop therefore starts at 1.
    chain.Add(certificate);
    STACK_OF(X509)* const built = X509_STORE_CTX_get0_chain(verification.get());
    for (int i = 1; i < sk_X509_num(built); ++i) chain.Add(sk_X509_value(built, i));
}

// Certificates that list no usages allow all.
bool Allows(X509* certificate, const char* usage) {
    int found = 0;
    const std::shared_ptr<EXTENDED_KEY_USAGE> usages(
        static_cast<EXTENDED_KEY_USAGE*>(X509_get_ext_d2i(certificate, NID_ext_key_usage, &found, nullptr)),
        &EXTENDED_KEY_USAGE_free);
    // X509_get_ext_d2i sets found to -1 if the extension is absent. Null with another value means
    // a repeated or unreadable extension, which allows nothing.
    if (!usages) return found == -1;
    for (int i = 0; i < sk_ASN1_OBJECT_num(usages.get()); ++i) {
        char name[80];
        OBJ_obj2txt(name, sizeof name, sk_ASN1_OBJECT_value(usages.get(), i), true);
        if (std::strcmp(name, usage) == 0) return true;
    }
    return false;
}

DWORD RevocationStatus(Revocation state, DWORD flags) {
    const bool cacheOnly = flags & CERT_CHAIN_REVOCATION_CHECK_CACHE_ONLY;
    if (!cacheOnly && !(flags & CERT_CHAIN_REVOCATION_CHECK_CHAIN)) return 0;
    // OfflineButCached passes if the caller accepts cached answers alone; with
    // CERT_CHAIN_REVOCATION_CHECK_CHAIN alone it's reported as offline. A revoked certificate is
    // reported with either flag.
    if (state == Revocation::Good || (state == Revocation::OfflineButCached && cacheOnly)) return 0;
    return state == Revocation::Revoked ? CERT_TRUST_IS_REVOKED : CERT_TRUST_IS_OFFLINE_REVOCATION;
}

}  // namespace

void AddRootCertificate(std::span<const BYTE> certificate) {
    const X509Ptr root = Decode(certificate);
    if (!root) throw std::invalid_argument("The root is no certificate");
    const auto trust = MachineTrust();
    std::scoped_lock lock(trust->mutex);
    trust->roots.push_back(root);
}

std::vector<std::vector<BYTE>> RootCertificates() {
    const auto trust = MachineTrust();
    std::scoped_lock lock(trust->mutex);
    std::vector<std::vector<BYTE>> roots;
    for (const X509Ptr& root : trust->roots) roots.push_back(Certificate(root).encoded);
    return roots;
}

void SetRevocation(std::span<const BYTE> certificate, Revocation state) {
    const auto trust = MachineTrust();
    std::scoped_lock lock(trust->mutex);
    // The bytes are the key as they stand, without decoding. They take effect just if they equal
    // the encoding of a link in a chain.
    trust->revocation[{certificate.begin(), certificate.end()}] = state;
}

BOOL CertGetCertificateChain(std::uintptr_t, const CERT_CONTEXT* certificate, const FILETIME* time,
                             HCERTSTORE additionalStore, const CERT_CHAIN_PARA* parameters, DWORD flags,
                             void*, const CERT_CHAIN_CONTEXT** built) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    const auto store = Parts().handles.Find<CertificateStore>(additionalStore);
    if (!store && additionalStore != HCERTSTORE{}) return Fail(ERROR_INVALID_HANDLE);
    const auto trust = MachineTrust();
    // Held to the end, because Build reads the roots in place and the loop below looks up
    // revocation states.
    std::scoped_lock lock(trust->mutex);
    auto chain = std::make_unique<Chain>();
    Build(X509Of(certificate), store ? store->certificates : std::span<const X509Ptr>(), trust->roots,
          time ? Ticks(*time) : Parts().clock.Now(), *chain);

    DWORD& status = chain->TrustStatus.dwErrorStatus;
    const auto& wanted = parameters->RequestedUsage.Usage;
    // Each link, the root included, has to allow each wanted usage. The faults add up in the same
    // status that Build filled.
    for (const Certificate& link : chain->certificates) {
        for (const char* usage : std::span(wanted.rgpszUsageIdentifier, wanted.cUsageIdentifier))
            if (!Allows(link.x509.get(), usage)) status |= CERT_TRUST_IS_NOT_VALID_FOR_USAGE;
        if (const auto known = trust->revocation.find(link.encoded); known != trust->revocation.end())
            status |= RevocationStatus(known->second, flags);
    }
    *built = chain.release();
    // TRUE means that a chain was made, not that it is good: faults are in its TrustStatus. The
    // caller owns the chain until CertFreeCertificateChain.
    return TRUE;
}

void CertFreeCertificateChain(const CERT_CHAIN_CONTEXT* chain) {
    EnterClosing(__func__);
    delete static_cast<const Chain*>(chain);
}

BOOL CertVerifyCertificateChainPolicy(std::uintptr_t policy, const CERT_CHAIN_CONTEXT* chain,
                                      const CERT_CHAIN_POLICY_PARA* parameters,
                                      CERT_CHAIN_POLICY_STATUS* status) {
    if (const DWORD error = Enter(__func__)) return Fail(error);
    if (policy != CERT_CHAIN_POLICY_SSL) return Fail(ERROR_NOT_SUPPORTED);
    const auto* const ssl =
        static_cast<const SSL_EXTRA_CERT_CHAIN_POLICY_PARA*>(parameters->pvExtraPolicyPara);
    X509* const server = static_cast<const Chain*>(chain)->certificates.front().x509.get();
    // Tries the name as a host and then as an IP address. X509_check_ip_asc returns -2 for text
    // that is no address, so just 1 counts as a match.
    const auto isNamed = [&](const std::string& name) {
        return X509_check_host(server, name.c_str(), name.size(), 0, nullptr) == 1 ||
               X509_check_ip_asc(server, name.c_str(), 0) == 1;
    };
    const DWORD faults = chain->TrustStatus.dwErrorStatus;
    // Unreachable issuers come last, so that callers who ignore this error don't miss another.
    const std::pair<bool, DWORD> verdicts[] = {
        {faults & CERT_TRUST_IS_NOT_SIGNATURE_VALID, TRUST_E_CERT_SIGNATURE},
        {faults & CERT_TRUST_IS_UNTRUSTED_ROOT, CERT_E_UNTRUSTEDROOT},
        {faults & CERT_TRUST_IS_REVOKED, CRYPT_E_REVOKED},
        {faults & CERT_TRUST_IS_NOT_VALID_FOR_USAGE, CERT_E_WRONG_USAGE},
        {faults & CERT_TRUST_IS_NOT_TIME_VALID, CERT_E_EXPIRED},
        {ssl && ssl->pwszServerName && !isNamed(ToUtf8(ssl->pwszServerName)), CERT_E_CN_NO_MATCH},
        {faults & CERT_TRUST_IS_OFFLINE_REVOCATION, CRYPT_E_REVOCATION_OFFLINE},
        {true, 0},
    };
    // The first verdict that holds wins: an expired certificate with the wrong name gives
    // CERT_E_EXPIRED. The last entry holds in any case, so the search can't run off the end.
    status->dwError = std::ranges::find(verdicts, true, &std::pair<bool, DWORD>::first)->second;
    return TRUE;
}

}  // namespace winapi
