#include "smart_card.h"

#include <algorithm>
#include <cstring>

#include "tuva/windows/windows_error.h"
#include "winapi/logon.h"

namespace huxwend_common {
namespace {

using windows_helpers::WindowsErrorException;

constexpr winapi::LSA_STRING Counted(std::string_view literal) {
    const auto length = static_cast<winapi::WORD>(literal.size());
    return {length, static_cast<winapi::WORD>(length + 1), literal.data()};
}

constexpr winapi::LSA_STRING kProcessName = Counted("ZEROD Permission Check");
constexpr winapi::LSA_STRING kPackageName = Counted("Kerberos");
constexpr std::u16string_view kProviderName = u"Microsoft Base Smart Card Crypto Provider";

// Both records have a 32-bit layout, with offsets instead of addresses.
struct TextPlace {
    std::uint16_t bytes, maximumBytes;
    std::uint32_t offset;
};
struct CertificateLogon {
    std::uint32_t messageType = 13;
    TextPlace domain{0, 2, 40}, user{0, 2, 42}, pin;
    std::uint32_t flags = 0;
    std::uint32_t providerSize, providerOffset;
};
struct ProviderInformation {
    std::uint32_t size;
    std::uint32_t messageType = 1;
    std::uint64_t context = 0;
    std::uint32_t flags = 0;
    std::uint32_t keySpecification = 1;                       // key exchange
    std::uint32_t card = 0, reader = 1, container, provider;  // character offsets into the following texts
};
static_assert(sizeof(CertificateLogon) == 40 && sizeof(ProviderInformation) == 40);

void CheckStatus(winapi::NTSTATUS status, std::string_view expression,
                 std::source_location where = std::source_location::current()) {
    if (status != 0) throw WindowsErrorException(static_cast<std::uint32_t>(status), expression, where);
}

class LogonProcess {
public:
    LogonProcess() {
        winapi::ULONG mode;
        CheckStatus(winapi::LsaRegisterLogonProcess(&kProcessName, &handle_, &mode),
                    "LsaRegisterLogonProcess(&lsalogonProcessName, &lsaHandle, &dummy)");
    }
    ~LogonProcess() { winapi::LsaDeregisterLogonProcess(handle_); }
    LogonProcess(const LogonProcess&) = delete;
    LogonProcess& operator=(const LogonProcess&) = delete;

    winapi::HANDLE get() const { return handle_; }

private:
    winapi::HANDLE handle_{};
};

struct Attempt {
    tuva::windows::AccessToken token;  // empty if the logon failed
    winapi::ULONG error, subError;
};

}  // namespace

tuva::SecureBytes BuildCertificateLogonRecord(std::u16string_view readerName,
                                              std::u16string_view containerName, std::u16string_view pin) {
    constexpr std::size_t kLongestPin = 65'533;  // bytes; maximum of the 16-bit size, less the terminator
    constexpr std::uint32_t kPinOffset = 44;
    const auto pinBytes = static_cast<std::uint16_t>(std::min(2 * pin.size(), kLongestPin));

    std::u16string texts(1, u'\0');  // empty card name
    for (const std::u16string_view text : {readerName, containerName, kProviderName})
        texts.append(text).push_back(u'\0');

    const ProviderInformation provider{
        .size = static_cast<std::uint32_t>(sizeof(ProviderInformation) + 2 * texts.size()),
        .container = static_cast<std::uint32_t>(readerName.size() + 2),
        .provider = static_cast<std::uint32_t>(readerName.size() + containerName.size() + 3),
    };
    const CertificateLogon logon{
        .pin = {pinBytes, static_cast<std::uint16_t>(pinBytes + 2), kPinOffset},
        .providerSize = provider.size,
        .providerOffset = kPinOffset + pinBytes + 2,
    };

    tuva::SecureBytes block(std::size_t{logon.providerOffset} + sizeof(provider) + 2 * texts.size());
    const auto put = [&](std::size_t offset, const void* data, std::size_t size) {
        std::copy_n(static_cast<const std::uint8_t*>(data), size, block.data() + offset);
    };
    put(0, &logon, sizeof(logon));
    put(kPinOffset, pin.data(), pinBytes);
    put(logon.providerOffset, &provider, sizeof(provider));
    put(logon.providerOffset + sizeof(provider), texts.data(), 2 * texts.size());
    return block;
}

tuva::windows::AccessToken LogonSmartCardUser(std::u16string_view readerName,
                                              std::u16string_view containerName, std::u16string_view pin,
                                              tuva::ITracer* tracer) {
    const tuva::SecureBytes record = BuildCertificateLogonRecord(readerName, containerName, pin);
    const LogonProcess lsa;
    winapi::ULONG package;
    CheckStatus(winapi::LsaLookupAuthenticationPackage(lsa.get(), &kPackageName, &package),
                "LsaLookupAuthenticationPackage(lsaHandle, &lsaPackageName, &authPackage)");
    winapi::TOKEN_SOURCE source{};
    std::memcpy(source.SourceName, "WENDWSCD", sizeof(source.SourceName));
    windows_helpers::CheckWindows(winapi::AllocateLocallyUniqueId(&source.SourceIdentifier),
                                  "AllocateLocallyUniqueId(&tokenSource.SourceIdentifier)");

    const auto logOn = [&](winapi::SECURITY_LOGON_TYPE type) {
        void* profile = nullptr;
        winapi::ULONG profileSize;
        winapi::LUID logonId;
        winapi::HANDLE token{};
        winapi::QUOTA_LIMITS quotas;
        winapi::NTSTATUS subStatus = 0;
        const winapi::NTSTATUS status = winapi::LsaLogonUser(
            lsa.get(), &kProcessName, type, package, record.data(), static_cast<winapi::ULONG>(record.size()),
            nullptr, &source, &profile, &profileSize, &logonId, &token, &quotas, &subStatus);
        if (profile) winapi::LsaFreeReturnBuffer(profile);
        return Attempt{tuva::windows::AccessToken(status == 0 ? token : winapi::HANDLE{}),
                       winapi::LsaNtStatusToWinError(status), winapi::LsaNtStatusToWinError(subStatus)};
    };

    Attempt local = logOn(winapi::Interactive);
    TUVA_TRACE(tracer, 700) << "LsaLogonUser returned. Status: " << local.error
                            << ", substatus: " << local.subError;
    if (local.token) return std::move(local.token);

    Attempt remote = logOn(winapi::RemoteInteractive);
    if (remote.token) return std::move(remote.token);
    throw tuva::CheckFailedException() << "LsaLogonUser (RemoteInteractive) failed. Status: " << remote.error
                                       << ", substatus: " << remote.subError;
}

}  // namespace huxwend_common
